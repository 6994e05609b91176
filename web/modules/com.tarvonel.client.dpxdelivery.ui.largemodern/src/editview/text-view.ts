/*
 * Builds the dialog for a long text from the title and the editor that it is handed: a toolbar
 * with "Cancel" and "Update", and the editor below. Both buttons lead to methods that aren't
 * defined here but inherited, so this class only decides on the looks.
 */
import { escapeMarkup } from "#lib/utils";
import { LongTextPage } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/edit";
import { translatePage } from "#toolkit/core/texts";
import type { DialogConfig } from "#toolkit/shared/popups";
import { define, type Item } from "#toolkit/toolkit";

/** The dialog for editing a long text. */
export class TextView extends LongTextPage {
  override getDialogConfig(): DialogConfig {
    // A tap on the mask does the same as the cancel button.
    return { hideOnMaskTap: true, maskTapHandler: () => void this.cancel() };
  }

  /**
   * The title is escaped for the toolbar, while the editor is added just as it comes.
   */
  protected __build(title: string, editor: Item): void {
    this.addCls("dpx-text-dialog");
    this.add([
      {
        xtype: "klor.toolbar",
        docked: "top",
        title: escapeMarkup(title),
        items: [
          {
            xtype: "klor.button",
            itemId: "textCancelButton",
            docked: "left",
            text: translatePage("TAG0034", "Cancel"),
            handler: () => void this.cancel(),
          },
          {
            xtype: "klor.button",
            itemId: "textSaveButton",
            docked: "right",
            cls: "x-main-button",
            text: translatePage("TAG0090", "Update"),
            handler: () => this.update(),
          },
        ],
      },
      editor,
    ]);
  }
}

define("com.tarvonel.client.dpxdelivery.ui.largemodern.editview.TextView", "dpx.delivery.texteditview", TextView);
