import { escapeMarkup, KLOR, type Outcome } from "#lib/utils";
import { translatePage } from "#toolkit/core/texts";

/** Asks whether to discard unsaved work, and resolves with "DISCARD" if so. `title` names a page that isn't on screen. */
export function confirmCancel(title = ""): Outcome {
  const ui = "klor-button-square";
  const text = translatePage(
    "TAG0094",
    "You have unsaved changes. Do you wish to discard the changes or continue editing?",
  );
  return KLOR.Msg.confirm({
    title: translatePage("TAG0043", "Discard Changes?"),
    text: title ? `<b>${escapeMarkup(title)}</b><br>${text}` : text,
    buttons: [
      { text: translatePage("TAG0039", "Continue Editing"), itemId: "CONTINUE", ui, cls: "x-main-button" },
      { text: translatePage("TAG0042", "Discard Changes"), itemId: "DISCARD", ui, cls: "x-danger-button" },
    ],
  });
}
