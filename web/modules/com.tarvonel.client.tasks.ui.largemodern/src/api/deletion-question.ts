import { KLOR } from "#lib/utils";
import { translate, translateWords } from "#toolkit/core/texts";

/** Also resolves to false if the technician presses the back key. */
export async function askToDelete(): Promise<boolean> {
  const ui = "klor-button-square";
  const answer = await KLOR.Msg.alert({
    text: translateWords("Delete this task (this action cannot be undone)?"),
    buttons: [
      { itemId: "CANCEL", text: translate("IPAD006_TAG140", "Cancel"), ui },
      { itemId: "DELETE", text: translateWords("Delete"), ui, cls: "x-danger-button" },
    ],
  });
  return answer === "DELETE";
}
