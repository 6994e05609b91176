import { translateWords } from "#toolkit/core/texts";

/** Goes behind the message that something could not be stored: the technician can do something about a full device. */
export function explainNoRoom(reason: unknown): string {
  return /Error Code: 10$|disk is full|no space/i.test(String(reason))
    ? translateWords(": there is no space left on this device")
    : "";
}
