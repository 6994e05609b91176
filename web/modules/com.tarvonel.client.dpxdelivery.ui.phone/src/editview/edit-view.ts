/*
 * Builds the page on which a record is edited: a scrolling column of fields, line sections and
 * files, above a bar of buttons. The page model decides whether the fields sit in a panel, whether
 * files are shown and whether there is a "Save" button. Saving and cancelling themselves are
 * inherited from EditPage. Of the issues found, a single one is handled here as a message, and
 * longer lists go to the base class.
 */
import { KLOR } from "#lib/utils";
import type { Navigation } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import type { DPXPageMetaModel } from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import { EditPage, type ListedIssues, markupOf } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/edit";
import { isEvent } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/fields/event-fields";
import { translate, translatePage } from "#toolkit/core/texts";
import { define, type Item } from "#toolkit/toolkit";

/** Edits a record. Its fields, its lines and its files are below each other, in parts that can be collapsed. */
class EditView extends EditPage {
  protected __getTitleBar(): Navigation {
    return { windowTitle: this.pageModel.getRawPageMetaData().processTitle, backText: this.#objectLabel };
  }

  get #objectLabel(): string {
    return this.pageModel.getObjectLabel(this.pageModel.getHeaderMetaModel().objectName);
  }

  createSectionContainer(page: DPXPageMetaModel): void {
    this.addCls("dpx-edit");
    this.add([
      {
        xtype: "klor.verticalpanel",
        cls: "dpx-page dpx-edit-sections",
        flex: 1,
        halign: "full",
        scrollable: "vertical",
        items: [...this.#createFields(page), ...this.#createFiles(page)],
      },
      { xtype: "klor.toolbar", cls: "dpx-thumb-bar", items: this.#createButtons(page) },
    ]);
  }

  /** If the page has nothing but fields, they can't be collapsed. */
  #createFields(page: DPXPageMetaModel): Item[] {
    const readOnly = page.isDisplayOnly;
    const header = page.getHeaderMetaModel();
    // The fields keep the item ID "header" in both layouts, whether they stand alone or inside the
    // panel.
    const fields = { xtype: "dpx.delivery.details", itemId: "header", readOnly, view: this, model: header };
    const sections = page.lineSections;
    // Only line sections count here: a page with files but no lines still shows its fields without
    // a panel.
    if (sections.length === 0) return [fields];
    return [
      { xtype: "klor.accordionpanel", title: this.#objectLabel, expanded: true, items: [fields] },
      ...sections.map((sectionModel) => ({
        xtype: "dpx.delivery.editlineitems",
        itemId: `Detail_${sectionModel.layoutId}`,
        sectionModel,
        readOnly,
        view: this,
      })),
    ];
  }

  #createFiles(page: DPXPageMetaModel): Item[] {
    // Only an explicit false shows the files. An undefined answer hides them, just as true does.
    if (page.getHeaderMetaModel().getAttachmentsHidden() !== false) return [];
    return [{ xtype: "dpx.delivery.editattachments", readOnly: page.isDisplayOnly, view: this }];
  }

  #createButtons(page: DPXPageMetaModel): Item[] {
    const cancel = {
      xtype: "klor.declinebutton",
      itemId: "cancelButton",
      text: translatePage("TAG0034", "Cancel"),
      handler: () => void this.cancel(),
    };
    const save = {
      xtype: "klor.confirmbutton",
      itemId: "saveButton",
      text: translatePage("TAG0078", "Save"),
      handler: () => this.save(),
    };
    // The spacer keeps "Cancel" apart from the other buttons. A display-only page loses "Save",
    // but keeps its own actions.
    return [cancel, { xtype: "klor.spacer" }, ...this.__createActions(page), ...(page.isDisplayOnly ? [] : [save])];
  }

  /** Phones have no list of recent records. */
  protected override get _needTriggerAddRecentsEvent(): boolean {
    return false;
  }

  protected override get __placeOfNew(): string {
    const isVisit = isEvent(this.pageModel.getHeaderMetaModel().objectName);
    return isVisit ? translate("DPXSEARCH.TAG0012", "Calendar") : translate("Search", "Search");
  }

  /** Shows a single issue as a message instead of a list. */
  override async showIssues(issues: ListedIssues, goOn?: () => void): Promise<void> {
    const { errors, warnings, ticks } = issues;
    // Errors come first, so a single issue is a warning only if there are no errors. One error and
    // one warning make two issues, which go to the list.
    const [issue, ...others] = [...errors, ...warnings];
    if (others.length > 0) return super.showIssues(issues, goOn);
    // Callers have to pass at least one issue, since its message is read without a check.
    const { message = "", errorCorrectionhandler } = issue!;
    const text = markupOf(issue!);
    // An error can't be skipped: goOn isn't called in this branch, whatever the answer. The page
    // may be destroyed while the message is open, so that is checked before leading to the
    // correction.
    if (errors.length > 0) {
      const review = { text: translatePage("TAG0077", "Review and Update"), itemId: "REVIEW", cls: "x-main-button" };
      const title = translatePage("TAG0052", "Missing or Incorrect Entry");
      const answer = await KLOR.Msg.alert({ title, text, buttons: [review] });
      if (answer === "REVIEW" && !this.isDestroyed) errorCorrectionhandler?.();
      return;
    }
    // a formula has failed while the page was loading: there is nothing that the technician could correct
    if (!goOn) return void KLOR.Msg.alert({ text });
    const answer = await KLOR.Msg.confirm({
      title: translatePage("TAG0037", "Confirm"),
      text,
      buttons: [
        { text: translatePage("TAG0078", "Save"), itemId: "SAVE" },
        { text: translatePage("TAG0034", "Cancel"), itemId: "CANCEL" },
      ],
    });
    // Any answer but "SAVE" leaves the warning without a tick, so it isn't taken as accepted.
    if (answer !== "SAVE" || this.isDestroyed) return;
    // The tick is set before goOn, so that whatever goOn starts already finds the warning
    // accepted. Its key is the plain message, not the markup that was shown, so warnings with the
    // same message share one tick.
    ticks.set(message, true);
    goOn();
  }
}

define("com.tarvonel.client.dpxdelivery.ui.phone.editview.EditView", "dpx.delivery.home", EditView);
