/*
 * Shows the text and title it was opened with, for reading only. Either may be missing and is then
 * treated as empty.
 */
import { escapeMarkup } from "#lib/utils";
import { View } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { type Defaults, define } from "#toolkit/toolkit";

/** The screen for reading a long text. */
export class TextView extends View {
  static override readonly options: Defaults<TextView> = { ...View.options, cls: "dpx-text", scrollable: "vertical" };

  override ready(): void {
    // A label takes markup, so signs such as < are escaped to appear as they were written.
    this.add({ xtype: "klor.label", text: escapeMarkup(String(this.getOption("text") ?? "")) });
    this.setViewInfo({ windowTitle: String(this.getOption("title") ?? ""), menuItems: "wizards" });
  }
}

define("com.tarvonel.client.dpxdelivery.ui.phone.homeview.TextView", "dpx.delivery.textview", TextView);
