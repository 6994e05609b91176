/*
 * A toolbar that only reports what was pressed, by firing events, and leaves the work to its
 * listeners. Whoever owns the selection passes the number of chosen files to setChosen, which
 * turns the actions on or off.
 */
import { translate } from "#modules/com.tarvonel.client.dpxdelivery/src/translate";
import { KLORToolbar } from "#modules/com.tarvonel.client.ui.components.modern/src/controls";
import { type Button, define, type Item } from "#toolkit/toolkit";

/** Shown while files are being chosen. Fires "cancel", "share" and "delete". */
export class SelectionBar extends KLORToolbar {
  readonly mayDelete: boolean = false;

  protected override initialize(): void {
    super.initialize();
    this.add([
      { text: translate("TAG0034", "Cancel"), align: "left", handler: () => this.fire("cancel") },
      this.#action("delete", "icon-trashcan", translate("TAG0040", "Delete"), !this.mayDelete),
      this.#action("share", "icon-share", translate("TODO", "Share")),
    ]);
    // Nothing is chosen at first. This must follow add, since setChosen looks the buttons up.
    this.setChosen(0);
  }

  /**
   * The itemId is both the name of the event and the id by which setChosen finds the button, so a
   * hidden button is still added.
   */
  #action(itemId: string, iconCls: string, ariaLabel: string, hidden = false): Item {
    return { itemId, iconCls, ariaLabel, hidden, align: "right", handler: () => this.fire(itemId) };
  }

  /** Without a file there is nothing to share or to delete. */
  setChosen(count: number): void {
    for (const action of ["share", "delete"]) {
      const button = this.down<Button>(`#${action}`)!;
      button.setDisabled(count === 0);
      button.toggleCls("klor-inactive", count === 0);
    }
  }
}

define(
  "com.tarvonel.client.dpxdelivery.ui.largemodern.attachmentview.SelectionBar",
  "dpx.delivery.attachmentselectionbar",
  SelectionBar,
);
