/*
 * Shows the fields of one line, with buttons to update, cancel or remove it. The base class
 * supplies the line, its section and the flags that decide which buttons appear. An update either
 * confirms the changes and leaves the view, or reports the errors and leads to the first of them.
 * A removal asks first.
 */
import { escapeMarkup, KLOR } from "#lib/utils";
import { askToRemove, LinePage } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/edit";
import { MetaData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { translatePage } from "#toolkit/core/texts";
import { define, type Item, type ItemSettings } from "#toolkit/toolkit";

/** Edits a line. A text beside each button says what it does with the line, and that the page has to be saved as well. */
class EditDetailsView extends LinePage {
  protected __build(): void {
    const { sectionModel } = this;
    this.addCls("dpx-edit");
    this.setViewInfo({ windowTitle: this.#title, disableNavMenu: true, hideContextMenu: true });
    const update = this.#way(
      { xtype: "klor.confirmbutton", text: translatePage("TAG0090", "Update"), handler: () => void this.update() },
      translatePage(
        "TAG0091",
        "Update line item.  You must tap <b>Save</b> on the {{transactionName}} screen to make the update permanent",
      ),
    );
    // A locked line still gets its fields, read-only, and the "Cancel" button as the way back.
    // Only "Update" is left out. Whether "Remove" is added below depends on __isRemovable alone.
    const items = [
      { xtype: "dpx.delivery.details", readOnly: this.__isLocked, view: this, model: sectionModel },
      ...(this.__isLocked ? [] : [update]),
      this.#way(
        { xtype: "klor.declinebutton", text: translatePage("TAG0034", "Cancel"), handler: () => void this.cancel() },
        translatePage("TAG0075", "Return to {{transactionName}} screen without updating line item."),
      ),
    ];
    const remove = this.#way(
      {
        xtype: "klor.declinebutton",
        cls: "x-danger-button",
        text: translatePage("TAG0071", "Remove"),
        handler: () => void this.deleteRecord(),
      },
      translatePage(
        "TAG0072",
        "Remove this line item.  You must tap <b>Save</b> on the {{transactionName}} screen to make removal permanent.",
      ),
    );
    this.add({
      xtype: "klor.verticalpanel",
      cls: "dpx-page dpx-edit-sections",
      flex: 1,
      halign: "full",
      scrollable: "vertical",
      items: this.__isRemovable ? [...items, remove] : items,
    });
  }

  /** A new line has no name yet. */
  get #title(): string {
    const { objectName, title } = this.sectionModel;
    // An empty name also falls back to the section's title, which the operator ?? would not do.
    return String(this.dataModel.data[MetaData.getNameField(objectName)] || title);
  }

  #way(button: ItemSettings, explanation: string): Item {
    const { processTitle = "" } = this.deliveryEngine.getPageMetaData()!.getRawPageMetaData();
    // The explanations contain markup for bold words, so the title is escaped before it is
    // inserted. Otherwise an angle bracket in it would be read as markup too.
    const text = KLOR.string.substitute(explanation, { transactionName: escapeMarkup(processTitle) });
    return { xtype: "klor.horizontalpanel", cls: "dpx-way", items: [button, { xtype: "klor.label", text }] };
  }

  /** Writes the changes into the line, and returns to the page. */
  async update(): Promise<void> {
    // Keeps a second tap from confirming the changes again while the view is still busy.
    if (this.__isBusy) return;
    const errors = this.__confirmChanges();
    if (errors.length === 0) return void this.done();
    // The list can't be empty here. Two blank required fields give the one general text, but a
    // blank field together with a wrong value makes this false, and then each message is listed on
    // its own line.
    const isMissing = errors.every(({ isRequired }) => isRequired);
    const text = isMissing
      ? translatePage("TAG0067", "One or more required fields is blank.  Please enter the information required")
      : errors.map(({ message = "" }) => escapeMarkup(message)).join("<br>");
    await KLOR.Msg.alert({
      title: isMissing
        ? translatePage("TAG0053", "Missing Required Item(s)")
        : translatePage("TAG0052", "Missing or Incorrect Entry"),
      text,
      buttons: [{ text: translatePage("TAG0076", "Return to editing"), itemId: "RETURN", cls: "x-main-button" }],
    });
    // The answer isn't checked, so however the message is closed, the first error's correction
    // follows, unless the view was destroyed in the meantime.
    if (!this.isDestroyed) errors[0]!.errorCorrectionhandler?.();
  }

  async deleteRecord(): Promise<void> {
    if (await askToRemove()) await this.deleteRecordAndUpdate();
  }
}

define(
  "com.tarvonel.client.dpxdelivery.ui.phone.editview.EditDetailsView",
  "dpx.delivery.editdetails",
  EditDetailsView,
);
