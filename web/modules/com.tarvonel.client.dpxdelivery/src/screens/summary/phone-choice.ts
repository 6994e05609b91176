import { escapeMarkup, KLOR } from "#lib/utils";
import { translate } from "../../translate.ts";
import type { PhoneNumber } from "./requests.ts";

/** Lets the technician choose, where there is a choice. Nothing when they leave it. */
export async function choosePhone(numbers: PhoneNumber[]): Promise<string | undefined> {
  if (numbers.length < 2) return numbers[0]?.value;
  const offered = numbers.map(({ label, value }) => ({
    itemId: value,
    text: `${escapeMarkup(value)} <small>${escapeMarkup(label)}</small>`,
    cls: "x-choice",
  }));
  const chosen = await KLOR.Msg.alert({
    title: translate("TAG0082", "Select Number"),
    buttons: [...offered, "CANCEL"],
  });
  return numbers.find(({ value }) => value === chosen)?.value;
}
