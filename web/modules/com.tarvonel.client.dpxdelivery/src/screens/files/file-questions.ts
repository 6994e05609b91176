/** The questions before a file is deleted, and after a download has failed. */
import { escapeMarkup, KLOR, type Outcome } from "#lib/utils";
import { translate, translatePage } from "#toolkit/core/texts";
import type { BoxButton } from "#toolkit/toolkit";

/** Resolves with "DELETE" if the technician agrees. */
export function confirmDeletion(recordName: string, isSelection: boolean): Outcome {
  const [title, files] = isSelection
    ? ["Delete Attachments?", "The attachments"]
    : ["Delete Attachment?", "The attachment"];
  const text = `${files} will be removed from {{name}} and will be deleted from the server at the next sync. This action cannot be undone.`;
  const name = escapeMarkup(recordName || translate("IPAD022_TAG011", "New Record"));
  return KLOR.Msg.confirm({
    title: translatePage("TAG0041", title),
    text: KLOR.string.substitute(translatePage("TAG0084", text), { name }),
    buttons: [button("CANCEL", "TAG0034", "Cancel"), button("DELETE", "TAG0040", "Delete", "x-danger-button")],
  });
}

/** Resolves with "retry" if the technician wants to try again. */
export function askForRetry(): Outcome {
  return KLOR.Msg.alert({
    title: translatePage("TAG0093", "Warning"),
    text: translatePage("TAG0088", "Unable to download this item."),
    buttons: [button("cancel", "TAG0034", "Cancel"), button("retry", "TAG0073", "Retry", "x-main-button")],
  });
}

function button(itemId: string, tag: string, text: string, cls = ""): BoxButton {
  return { itemId, text: translatePage(tag, text), ui: "klor-button-square", cls };
}
