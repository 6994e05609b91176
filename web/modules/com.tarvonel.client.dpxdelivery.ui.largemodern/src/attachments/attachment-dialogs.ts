/** What is asked and told about a file beside the list. */
import { escapeMarkup, KLOR, type Outcome } from "#lib/utils";
import { translate } from "#modules/com.tarvonel.client.dpxdelivery/src/translate";
import type { BoxButton, Component, Item } from "#toolkit/toolkit";
import { createMenu, openMenu } from "../api/menu-buttons.ts";
import type { Attachment } from "./attachment.ts";

/** Answers "DELETE" or something else. */
export function confirmDeletion(recordName: string, isSelection: boolean): Outcome {
  const [title, files] = isSelection
    ? ["Delete Attachments?", "The attachments"]
    : ["Delete Attachment?", "The attachment"];
  const text = `${files} will be removed from {{name}} and will be deleted from the server at the next sync. This action cannot be undone.`;
  return KLOR.Msg.confirm({
    title: translate("TAG0041", title),
    text: KLOR.string.substitute(translate("TAG0084", text), { name: escapeMarkup(recordName) }),
    buttons: [button("CANCEL", "TAG0034", "Cancel"), button("DELETE", "TAG0040", "Delete", "x-danger-button")],
  });
}

/** Answers "retry" or something else. */
export function askForRetry(): Outcome {
  return KLOR.Msg.alert({
    title: translate("TAG0093", "Warning"),
    text: translate("TAG0088", "Unable to download this item."),
    buttons: [button("cancel", "TAG0034", "Cancel"), button("retry", "TAG0073", "Retry", "x-main-button")],
  });
}

function button(itemId: string, tag: string, text: string, cls = ""): BoxButton {
  return { itemId, text: translate(tag, text), ui: "klor-button-square", cls };
}

/** A menu over the top right corner of the row. */
export function showOptions(row: HTMLElement, options: Record<string, () => void>): void {
  const items = Object.entries(options).map(([text, choose]) => ({
    xtype: "klor.button",
    text: translate("TODO", text),
    handler: () => {
      menu.destroy();
      choose();
    },
  }));
  const menu = createMenu(items);
  menu.on("hide", () => menu.destroy());
  openMenu(menu, row, "tr-tr?");
}

export function showDescription({ name, description }: Attachment): Component {
  const field = (xtype: string, label: string, value?: string | null): Item => ({
    xtype,
    label: translate("TODO", label),
    labelAlign: "top",
    readOnly: true,
    value: value ?? "",
    emptyReadonlyTag: translate("TAG0063", "Not Entered"),
  });
  const close = { xtype: "klor.button", text: translate("TODO", "Cancel"), handler: () => dialog.destroy() };
  const content = {
    xtype: "klor.verticalpanel",
    halign: "full",
    items: [
      { xtype: "klor.headerbar", leftItem: close, centerItem: translate("TODO", "File Description") },
      field("klor.field.text", "Name", name),
      field("klor.field.textarea", "Description", description),
    ],
  } as Item;
  const cls = "dpxdelivery-attachment-dialog-wrapper";
  const dialog = KLOR.showDialog(content, { cls, width: 520, height: "auto", hideOnMaskTap: true });
  return dialog;
}
