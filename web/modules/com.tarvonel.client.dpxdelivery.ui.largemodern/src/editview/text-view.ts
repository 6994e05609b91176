import { escapeMarkup, KLOR } from "#lib/utils";
import { View } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { translate } from "#modules/com.tarvonel.client.dpxdelivery/src/translate";
import type { DialogConfig } from "#modules/com.tarvonel.client.ui.components.modern/src/popups";
import { define, type TextAreaField } from "#toolkit/toolkit";
import { confirmCancel } from "./discard-question.ts";
import { watchTyping } from "./unsaved-work.ts";

/** Gives a long text a whole dialog to be typed in. The field gets it back when the technician is done. */
export class TextView extends View {
  override getDialogConfig(): DialogConfig {
    return { hideOnMaskTap: true, maskTapHandler: () => void this.cancel() };
  }

  override ready(): void {
    this.addCls("dpx-text-dialog");
    watchTyping(this);
    const title = String(this.getOption("title") ?? "");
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
            text: translate("TAG0034", "Cancel"),
            handler: () => void this.cancel(),
          },
          {
            xtype: "klor.button",
            itemId: "textSaveButton",
            docked: "right",
            cls: "x-main-button",
            text: translate("TAG0090", "Update"),
            handler: () => this.update(),
          },
        ],
      },
      {
        xtype: "klor.field.textarea",
        itemId: "editor",
        flex: 1,
        ariaLabel: title,
        value: this.getOption("text") ?? "",
        maxLength: Number(this.getOption("maxLength") ?? 0),
        enableBarcode: KLOR.getClient().isBarCodeEnabled(),
        isBarCodeAppendEnabled: this.getOption("isBarCodeAppendEnabled") === true,
      },
    ]);
    this.#editor.on("painted", () => this.#editor.focusElement.focus(), undefined, { single: true });
  }

  get #editor(): TextAreaField {
    return this.down<TextAreaField>("#editor")!;
  }

  update(): void {
    this.done(this.#editor.getValue() ?? "");
  }

  async cancel(): Promise<void> {
    if ((await confirmCancel()) === "DISCARD" && !this.isDestroyed) this.done();
  }

  override handleHardwareBack(): boolean {
    void this.cancel();
    return true;
  }
}

define("com.tarvonel.client.dpxdelivery.ui.largemodern.editview.TextView", "dpx.delivery.texteditview", TextView);
