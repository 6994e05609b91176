/*
 * Offers cancel, delete and share for the files chosen in the store of a `RecordFiles`. The bar
 * holds no selection of its own: the store's "choicechange" event makes it show or hide itself and
 * enable its buttons, and the buttons hand the chosen files back to `RecordFiles`.
 */
import { translatePage, translatePageWords } from "#toolkit/core/texts";
import { KLORToolbar } from "#toolkit/shared/controls";
import { type Button, define, type Item } from "#toolkit/toolkit";
import type { RecordFiles } from "./record-files.ts";

/** The toolbar for selected files, visible while files are being selected. */
export class SelectionBar extends KLORToolbar {
  /**
   * Has to be set before `initialize` runs, which reads the store and the options from it.
   */
  readonly files!: RecordFiles;

  override initialize(): void {
    super.initialize();
    const { files } = this;
    const { store } = files;
    this.add([
      { text: translatePage("TAG0034", "Cancel"), align: "left", handler: () => files.letChoose(false) },
      {
        ...action("delete", "icon-trashcan", translatePage("TAG0040", "Delete")),
        hidden: !files.options.allowAttachmentDelete,
        // The chosen files are read at the tap, not when the bar is built.
        handler: () => void files.delete(store.__chosen, true),
      },
      {
        ...action("share", "icon-share", translatePageWords("Share")),
        handler: () => void files.share(store.__chosen),
      },
    ]);
    store.on("choicechange", this.#showChoice, this);
    // The listener hears later changes only, so the first state is applied here.
    this.#showChoice();
  }

  /** Without a selected file, there is nothing to share or delete. */
  #showChoice(): void {
    const { store } = this.files;
    const isEmpty = store.__chosen.length === 0;
    this.setHidden(!store.__isChoosing);
    for (const name of ["share", "delete"]) {
      // The names are the item ids given through `action`. A delete button that isn't allowed is
      // hidden, not left out, so it is found here too.
      const button = this.down<Button>(`#${name}`)!;
      button.setDisabled(isEmpty);
      button.toggleCls("klor-inactive", isEmpty);
    }
  }
}

function action(itemId: string, iconCls: string, ariaLabel: string): Item {
  return { itemId, iconCls, ariaLabel, align: "right" };
}

define("com.tarvonel.client.dpxdelivery.screens.SelectionBar", "dpx.delivery.attachmentselectionbar", SelectionBar);
