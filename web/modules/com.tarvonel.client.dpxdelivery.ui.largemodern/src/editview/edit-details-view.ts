/*
 * Edits one line of a page's section at a time in a dialog, with buttons that step to its
 * neighbours, add a line or remove the current one. "Done" and the buttons to other lines all pass
 * through update, which writes the changes back, stops at errors and only then closes or moves on.
 * Moving reuses the same dialog: #goTo puts the new row into the options and shows it, and it
 * makes the fields again only if the new line is locked differently. A new line is requested from
 * the section model, and onAddRecordsComplete then finds it by its Id and goes to it.
 */
import { escapeMarkup, KLOR } from "#lib/utils";
import type { ViewOptions } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import type { LineGrid } from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import { type IssueIndicator, LinePage, tellNotAdded } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/edit";
import { confirm } from "#modules/com.tarvonel.client.toolspages.ui.largemodern/src/api";
import { translatePageWords, WITHOUT_TAG } from "#toolkit/core/texts";
import type { DialogConfig } from "#toolkit/shared/popups";
import { beginningOf, type Component, define, type Item, TextField } from "#toolkit/toolkit";

type Way = "Previous" | "Next" | "AddNew";

/** The longest time between the two taps if somebody double-taps out of habit, in milliseconds. */
const HABIT = 300;

/** Edits lines one after another in a dialog over their page. */
export class EditDetailsView extends LinePage implements LineGrid {
  issueIndicator!: IssueIndicator;
  /** Set while a new line is being added, so that a second tap doesn't add another one. */
  #isAdding = false;

  override getDialogConfig(): DialogConfig {
    // A tap on the mask goes to cancel and not to update, so it doesn't ask for the changes to be
    // written.
    return { hideOnMaskTap: true, height: "auto", maskTapHandler: () => void this.cancel() };
  }

  protected __build(): void {
    const { sectionModel } = this;
    this.addCls("dpx-line-dialog");
    this.issueIndicator = KLOR.create("dpx.delivery.issueindicator", { docked: "top" });
    this.add([
      this.#titleBar(sectionModel.title),
      this.#ways(),
      this.issueIndicator as unknown as Component,
      this.#fields(),
      this.#removeBar(),
    ]);
    // Scripts can now focus the dialog itself, while the tab key still passes it by.
    this.element.tabIndex = -1;
    // Editors are found by an item id made of "field_" and the field's name. #forgetCleared relies
    // on the same scheme.
    const tapped = this.down(`#field_${this.__line.fieldName}`);
    const beginning = beginningOf(this, tapped);
    beginning.autofocus = true; // if "Done" had the focus, a second Enter would confirm an empty line
    const select = () => beginning instanceof HTMLInputElement && beginning.select(); // as the tab key does
    // Only the first focus selects the text. Coming back to the field later leaves the selection
    // alone.
    beginning.addEventListener("focus", select, { once: true });
  }

  #fields(): Item {
    // The lock is read once, when the item is made. That is why #goTo has to replace the fields if
    // it changes.
    const { __isLocked: readOnly, sectionModel: model } = this;
    return { xtype: "dpx.delivery.sectiondetails", itemId: "details", readOnly, view: this, model };
  }

  #titleBar(title: string): Item {
    const done = {
      xtype: "klor.button",
      itemId: "donebtn",
      cls: "x-main-button",
      text: translatePageWords("Done"),
      handler: () => this.update(true),
    };
    return { xtype: "klor.toolbar", itemId: "toolbar", docked: "top", title: escapeMarkup(title), items: [done] };
  }

  #ways(): Item {
    // The extra settings are spread last, so they could also replace one of the common ones.
    const button = (itemId: string, text: string, way: Way, more: object = {}) => ({
      xtype: "klor.button",
      itemId,
      text: translatePageWords(text),
      handler: () => void this.doNextPrev(way),
      ...more,
    });
    return {
      xtype: "klor.toolbar",
      itemId: "prevnexttoolbar",
      docked: "top",
      cls: "dpx-line-ways",
      items: [
        button("prevbtn", "Previous", "Previous", { iconCls: "icon-arrow-up" }),
        { xtype: "klor.spacer" },
        button("nextbtn", "Next", "Next", { iconCls: "icon-arrow-down", iconAlign: "right" }),
        button("newbtn", "+ New", "AddNew"),
      ],
    };
  }

  #removeBar(): Item {
    const remove = {
      xtype: "klor.button",
      cls: "x-danger-button",
      iconCls: "icon-trashcan",
      text: translatePageWords("Remove Item"),
      handler: () => void this.removeItem(),
    };
    return {
      xtype: "klor.toolbar",
      itemId: "bottomToolbar",
      docked: "bottom",
      hidden: !this.__isRemovable,
      items: [{ xtype: "klor.spacer" }, remove, { xtype: "klor.spacer" }],
    };
  }

  /** Also updates the buttons to other lines. */
  protected override __showLine(): void {
    const { rowIndex, lines } = this;
    // With three lines, row 2 is the last: "Next" is disabled there, and it gives way to "+ New"
    // if lines can be added one by one. A single line is both first and last, so "Previous" is
    // disabled too.
    const isLast = rowIndex === lines.getCount() - 1;
    const { allowNewLines, allowDeleteLines, multiAddSearchField } = this.sectionModel;
    // A section that adds lines through a lookup gets no "+ New" here and keeps its disabled
    // "Next".
    const addsNext = isLast && allowNewLines && !multiAddSearchField;
    this.down("#prevbtn")!.setDisabled(rowIndex === 0);
    this.down("#nextbtn")!.setDisabled(isLast);
    this.down("#nextbtn")!.setHidden(addsNext);
    this.down("#newbtn")!.setHidden(!addsNext);
    // With allowDeleteLines the bar stays as #removeBar made it. Without it, every line that is
    // shown decides anew whether it can be removed.
    if (!allowDeleteLines) this.down("#bottomToolbar")!.setHidden(!this.__isRemovable);
    super.__showLine();
  }

  // Moving to other lines

  async doNextPrev(way: Way): Promise<void> {
    const isAgreed = await confirm({
      itemId: "extEditNxtPrevMsgAlert",
      text: translatePageWords("Changing line items will preserve any updates"),
      confirm: { tag: WITHOUT_TAG, text: "OK" },
      remember: "SHOW_EXT_EDIT_ADDNEXTPREV_CONFIRM",
    });
    // The dialog may have been closed while the question was open, and then there is nothing left
    // to update.
    if (isAgreed && !this.isDestroyed) this.update(false, way);
  }

  /** Writes the changes into the line if they are valid, and then closes the dialog or moves to another line. */
  update(isDone: boolean, way?: Way): void {
    // Only "AddNew" is held back by #isAdding. The other ways and "Done" just have to wait until
    // the page isn't busy.
    if (this.__isBusy || (way === "AddNew" && this.#isAdding)) return;
    this.issueIndicator.hide();
    // An empty list means that the changes were accepted. With errors the dialog stays on the line
    // and lists them.
    const errors = this.__confirmChanges();
    if (errors.length > 0) {
      this.issueIndicator.setIssues({ errors, warnings: [] });
      this.issueIndicator.showIssues();
      return;
    }
    // isDone takes precedence over any way. From row 2, "Next" leads to row 3 and "Previous" to
    // row 1; the index isn't checked here, because __showLine disables the buttons at both ends.
    if (isDone) this.done();
    else if (way === "AddNew") void this.#addNext();
    else this.#goTo(this.rowIndex + (way === "Next" ? 1 : -1));
  }

  async #addNext(): Promise<void> {
    this.#isAdding = true;
    try {
      await this.sectionModel.addNew(this);
    } finally {
      // The flag is cleared only 300 ms after adding has ended, even if it failed, so the second
      // tap of a double tap still finds it set.
      setTimeout(() => (this.#isAdding = false), HABIT);
    }
  }

  #goTo(rowIndex: number): void {
    const detailStore = this.lines.getRange();
    const recordId = detailStore[rowIndex]?.get("Id");
    // Has to be read before setOptions, because afterwards the lock is that of the new line.
    const wasLocked = this.__isLocked;
    this.setOptions({ ...this.getOptions(), rowIndex, recordId, detailStore } satisfies ViewOptions);
    // Runs for the old editors before they show the new line's values.
    this.#forgetCleared();
    this.__showLine();
    if (this.__isLocked !== wasLocked) {
      // The fields were made with the old lock, so they are replaced. The new ones are still empty
      // of the line, which is why __showLine runs a second time.
      this.remove(this.down("#details")!, true);
      this.add(this.#fields());
      this.__showLine();
    }
    // the button that was pressed may be disabled or hidden by now
    if (document.activeElement?.matches(":disabled, [hidden]")) beginningOf(this).focus();
  }

  /** All lines share the editors, so "undo" must not restore a text that was cleared in another line. */
  #forgetCleared(): void {
    for (const { fieldName } of this.sectionModel.shownFields) {
      const editor = this.down(`#field_${fieldName}`);
      if (!(editor instanceof TextField)) continue;
      editor.hideUndoIcon();
      editor.showClearIcon();
    }
  }

  /** Goes to the new line, wherever sorting has put it. */
  onAddRecordsComplete(count: number, records?: { sobjectinfo: unknown }[] | null): void {
    // Only a single new line is gone to. After several, or after none, the dialog stays where it
    // is.
    if (count === 0) tellNotAdded();
    if (count !== 1 || this.isDestroyed) return;
    const { Id } = (records?.[0]?.sobjectinfo ?? {}) as { Id?: string };
    const rowIndex = this.lines.findBy((line) => line.get("Id") === Id);
    if (rowIndex < 0) return;
    this.#goTo(rowIndex);
    beginningOf(this).focus();
  }

  // Leaving

  async removeItem(): Promise<void> {
    const text = translatePageWords("Remove this item?");
    if ((await KLOR.Msg.confirm({ text })) === "YES") await this.deleteRecord();
  }

  /**
   * Tells that the removal takes effect only with the page's own save, then removes the line. The
   * question whether to remove at all is asked by removeItem, so a direct call skips it.
   */
  async deleteRecord(): Promise<void> {
    const { processTitle } = this.deliveryEngine.getPageMetaData()!.getRawPageMetaData();
    const notice = " Changes to this item won't be effective until you select Save on the {{processTitle}} screen";
    const isRead = await confirm({
      itemId: "removeItemConfirm",
      text: KLOR.string.substitute(translatePageWords(notice), { processTitle: escapeMarkup(processTitle ?? "") }),
      cancel: null,
      confirm: { tag: WITHOUT_TAG, text: "OK" },
      remember: "SHOW_EXT_EDIT_REMOVE_ITEM_CONFIRM",
    });
    if (isRead) await this.deleteRecordAndUpdate();
  }
}

define(
  "com.tarvonel.client.dpxdelivery.ui.largemodern.editview.EditDetailsView",
  "dpx.delivery.editdetails",
  EditDetailsView,
);
