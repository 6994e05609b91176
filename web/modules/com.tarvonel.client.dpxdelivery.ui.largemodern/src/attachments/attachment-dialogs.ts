/** The dialogs for a file: its menu, and its description. */
import { KLOR } from "#lib/utils";
import type { Attachment } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/files";
import { showMenu } from "#modules/com.tarvonel.client.ui.components.modern/src/controls";
import { translatePage, translatePageWords } from "#toolkit/core/texts";
import type { Component, Item } from "#toolkit/toolkit";

/** Opens a menu at the top right corner of the row. */
export function showOptions(row: HTMLElement, options: Record<string, () => void>): void {
  // Each key is the untranslated text of an entry, and its function runs when that entry is
  // chosen. The menu keeps the order in which the caller wrote the keys.
  const entries = Object.entries(options).map(([text, choose]) => ({ text: translatePageWords(text), choose }));
  showMenu(entries, row, "tr-tr?");
}

export function showDescription({ name, description }: Attachment): Component {
  // Builds one read-only field. A missing or null value becomes an empty string, and the
  // translated "Not Entered" is handed along as the tag for an empty field.
  const field = (xtype: string, label: string, value?: string | null): Item => ({
    xtype,
    label: translatePageWords(label),
    labelAlign: "top",
    readOnly: true,
    value: value ?? "",
    emptyReadonlyTag: translatePage("TAG0063", "Not Entered"),
  });
  // The handler names a constant that is assigned further down. That works because it is read only
  // on a tap, when the dialog exists.
  const close = { xtype: "klor.button", text: translatePageWords("Cancel"), handler: () => dialog.destroy() };
  const content = {
    xtype: "klor.verticalpanel",
    halign: "full",
    items: [
      { xtype: "klor.headerbar", leftItem: close, centerItem: translatePageWords("File Description") },
      field("klor.field.text", "Name", name),
      field("klor.field.textarea", "Description", description),
    ],
  } as Item;
  const cls = "dpxdelivery-attachment-dialog-wrapper";
  const dialog = KLOR.showDialog(content, { cls, width: 520, height: "auto", hideOnMaskTap: true });
  return dialog;
}
