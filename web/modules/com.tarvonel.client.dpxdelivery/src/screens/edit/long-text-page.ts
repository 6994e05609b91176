import { KLOR } from "#lib/utils";
import { View } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { confirmCancel } from "#modules/com.tarvonel.client.dpxconsole/src/screens/discard-question";
import type { ItemSettings, TextAreaField } from "#toolkit/toolkit";
import { noteInputOver, watchTyping } from "./unsaved-work.ts";

/** A larger editor for a long text. The field gets the text back when the technician is done. */
export abstract class LongTextPage extends View {
  /** Puts the editor and the buttons into the view. */
  protected abstract __build(title: string, editor: ItemSettings): void;

  override ready(): void {
    watchTyping(this, () => ({ [String(this.getOption("fieldName"))]: this.#editor.getValue() }));
    const title = String(this.getOption("title") ?? "");
    this.__build(title, {
      xtype: "dpx.field.textarea",
      itemId: "editor",
      compositionMetamodel: this.getOption("field"),
      flex: 1,
      ariaLabel: title,
      value: this.getOption("text") ?? "",
      clearIcon: false, // one tap would be enough to lose it all
      maxLength: Number(this.getOption("maxLength") ?? 0),
      enableBarcode: KLOR.getClient().isBarCodeEnabled(),
      isBarCodeAppendEnabled: this.getOption("isBarCodeAppendEnabled") === true,
    });
    this.#editor.__input.autofocus = true; // focus at once: the key that opened the dialog may be the text's first letter
    this.#editor.on("painted", () => this.#editor.focusElement.focus(), undefined, { single: true });
  }

  get #editor(): TextAreaField {
    return this.down<TextAreaField>("#editor")!;
  }

  update(): void {
    this.done(this.#editor.getValue() ?? "");
  }

  override async cancel(): Promise<void> {
    if ((await confirmCancel()) !== "DISCARD" || this.isDestroyed) return;
    // takes the text out of the draft, from which it would come back after a power cut
    if (this.#editor.isDirty()) noteInputOver(this);
    this.done();
  }

  override handleHardwareBack(): boolean {
    void this.cancel();
    return true;
  }
}
