import { DatetimeUtil } from "#lib/datetimeutils";
import { translatePage } from "#toolkit/core/texts";

/** From Sunday on. */
const TAGS = ["035", "029", "030", "031", "032", "033", "034"];

/** Where the org has short names of its own for the weekdays, all dates use them from now on. */
export function useWeekdaysOfOrg(): void {
  const weekdaysShort = TAGS.map((tag) => translatePage(`IPAD.IPAD006_TAG${tag}`));
  if (weekdaysShort.every((name) => name)) DatetimeUtil.setLocale({ weekdaysShort });
}
