/*
 * Asks the technician to pick one of several phone numbers in a message box. `choosePhone` does
 * the asking and returns undefined for no choice. `PhonePopup` wraps it for callers that expect an
 * outcome, and turns no choice into a failure.
 */
import { Deferred, escapeMarkup, KLOR, type Outcome } from "#lib/utils";
import { translatePage } from "#toolkit/core/texts";
import { Configurable } from "#toolkit/toolkit";
import type { PhoneNumber } from "./requests.ts";

declare module "#lib/utils" {
  interface Classes {
    "dpx.delivery.phonenumbers": typeof PhonePopup;
  }
}

/** Lets the technician choose a number. */
export class PhonePopup extends Configurable {
  /** Fails if there is no number, or the technician chooses none. */
  show(offered?: { data?: PhoneNumber[] | null } | null): Outcome<string> {
    const outcome = new Deferred<string>();
    const answer = (phone?: string) => (phone ? outcome.resolve(phone) : outcome.reject("No number has been chosen"));
    const numbers = offered?.data ?? [];
    // An empty list fails at once, without opening a message box that could only be cancelled.
    if (numbers.length > 0) void choosePhone(numbers).then(answer);
    else answer();
    return outcome.promise();
  }
}

/** Returns nothing if the technician chooses none. */
export async function choosePhone(numbers: PhoneNumber[]): Promise<string | undefined> {
  // The number itself is the button's id, so the answer can be matched with the list below.
  const offered = numbers.map(({ label, value }) => ({
    itemId: value,
    text: `${escapeMarkup(value)} <small>${escapeMarkup(label)}</small>`,
    cls: "x-choice",
  }));
  const chosen = await KLOR.Msg.alert({
    title: translatePage("TAG0082", "Select Number"),
    buttons: [...offered, "CANCEL"],
  });
  // "CANCEL" equals no number, so it ends as undefined. If two fields hold the same number, the
  // first is found, with the same result.
  return numbers.find(({ value }) => value === chosen)?.value;
}
