import { escapeMarkup, KLOR } from "#lib/utils";
import { Configurable } from "#toolkit/toolkit";
import { translate } from "../../translate.ts";
import type { PhoneNumber } from "./requests.ts";

declare module "#lib/utils" {
  interface Classes {
    "dpx.delivery.phonenumbers": typeof PhonePopup;
  }
}

/** Lets the technician choose a number. */
export class PhonePopup extends Configurable {
  /** Fails when the technician leaves it, or there is none. */
  async show({ data = [] }: { data?: PhoneNumber[] } = {}): Promise<string> {
    const phone = data.length > 0 && (await choosePhone(data));
    if (!phone) throw new Error("No number has been chosen");
    return phone;
  }
}

/** Nothing when the technician leaves it. */
export async function choosePhone(numbers: PhoneNumber[]): Promise<string | undefined> {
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
