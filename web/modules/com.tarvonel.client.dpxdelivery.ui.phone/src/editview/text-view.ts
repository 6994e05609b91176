/*
 * Lays out the page for editing a long text: a bar with Cancel and Update, and below it the editor
 * that is passed in. The buttons call the cancel and update methods of the page, which do the
 * actual work.
 */
import { LongTextPage } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/edit";
import { translatePage } from "#toolkit/core/texts";
import { define, type ItemSettings } from "#toolkit/toolkit";

/** The screen for editing a long text. */
class TextView extends LongTextPage {
  protected __build(title: string, editor: ItemSettings): void {
    this.addCls("dpx-edit dpx-edit-text");
    this.setViewInfo({ windowTitle: title, disableNavMenu: true, hideContextMenu: true });
    const cancel = {
      xtype: "klor.declinebutton",
      text: translatePage("TAG0034", "Cancel"),
      handler: () => void this.cancel(),
    };
    const update = {
      xtype: "klor.confirmbutton",
      text: translatePage("TAG0090", "Update"),
      handler: () => this.update(),
    };
    const items = [cancel, { xtype: "klor.spacer" }, update];
    // The editor's own settings are spread first, so the class, clear icon and barcode settings
    // given here win over them.
    this.add([
      { xtype: "klor.toolbar", cls: "dpx-thumb-bar", items },
      { ...editor, cls: "dpx-edit-sections", clearIcon: false, enableBarcode: false },
    ]);
  }
}

define("com.tarvonel.client.dpxdelivery.ui.phone.editview.TextView", "dpx.delivery.texteditview", TextView);
