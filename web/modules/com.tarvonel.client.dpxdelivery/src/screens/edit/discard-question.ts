import { KLOR, type Outcome } from "#lib/utils";
import { translate } from "../../translate.ts";

/** Asks before unsaved work is given up; "DISCARD" is the answer that does so. */
export function confirmCancel(): Outcome {
  const ui = "klor-button-square";
  return KLOR.Msg.confirm({
    title: translate("TAG0043", "Discard Changes?"),
    text: translate("TAG0094", "You have unsaved changes. Do you wish to discard the changes or continue editing?"),
    buttons: [
      { text: translate("TAG0039", "Continue Editing"), itemId: "CONTINUE", ui, cls: "x-main-button" },
      { text: translate("TAG0042", "Discard Changes"), itemId: "DISCARD", ui, cls: "x-destroys" },
    ],
  });
}
