import { translateWords } from "#toolkit/core/texts";

/**
 * If the device is full, returns a text to add to the message that something could not be stored: the technician can do
 * something about that.
 */
export function explainNoRoom(reason: unknown): string {
  return /Error Code: 10$|disk is full|no space/i.test(String(reason))
    ? translateWords(": there is no space left on this device")
    : "";
}
