import { DatetimeUtil } from "#lib/datetimeutils";
import { translatePage } from "#toolkit/core/texts";

/** The tags for the weekdays, starting with Sunday. */
const TAGS = ["035", "029", "030", "031", "032", "033", "034"];

/** If the org has its own short names for the weekdays, uses them for all dates. */
export function useWeekdaysOfOrg(): void {
  const weekdaysShort = TAGS.map((tag) => translatePage(`IPAD.IPAD006_TAG${tag}`));
  if (weekdaysShort.every((name) => name)) DatetimeUtil.setLocale({ weekdaysShort });
}
