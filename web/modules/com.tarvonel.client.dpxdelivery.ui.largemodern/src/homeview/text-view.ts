/*
 * Fills a dialog with a toolbar and a text area that can be read but not edited. Title and text
 * come from the view's options, and either may be missing.
 */
import { escapeMarkup } from "#lib/utils";
import { View } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { type Defaults, define } from "#toolkit/toolkit";
import { closeButton } from "./close-button.ts";

/** The dialog for reading a long text. */
export class TextView extends View {
  static override readonly options: Defaults<TextView> = { ...View.options, scrollable: "vertical" };

  override ready(): void {
    const title = String(this.getOption("title") ?? "");
    // The toolbar gets the title escaped, as it may contain markup characters. The label for
    // screen readers is plain text, where "&amp;" would be read out as it stands.
    this.add([
      { xtype: "klor.toolbar", docked: "top", title: escapeMarkup(title), items: closeButton(this) },
      {
        xtype: "klor.field.textarea",
        itemId: "editor",
        flex: 1,
        padding: "8px 16px",
        ariaLabel: title,
        value: this.getOption("text") ?? "",
        readOnly: true,
      },
    ]);
  }
}

define("com.tarvonel.client.dpxdelivery.ui.largemodern.homeview.TextView", "dpx.delivery.textview", TextView);
