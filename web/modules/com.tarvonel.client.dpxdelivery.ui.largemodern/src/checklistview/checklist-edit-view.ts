/*
 * Shows a checklist as a series of section cards and saves the answers on each move between them.
 * When the view gets ready it reads the draft left from earlier, and puts it into the page when
 * the data arrives, before the inherited update runs. Moving on, submitting and leaving with a
 * save all trigger the same save event; they differ in its type, its responder and the toModelOnly
 * flag. A read-only checklist reads no draft, saves nothing on the way and closes without a
 * question.
 */
import type { Event } from "#lib/api";
import { KLOR } from "#lib/utils";
import type { PageSave } from "#modules/com.tarvonel.client.dpxdelivery/src/commands/save-target-record";
import type {
  DPXChecklistPageMetaModel,
  DPXPageMetaModel,
  DPXPageModel,
  DPXPageSection,
} from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import { RESPONDERS } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/edit";
import type { SaveParameters } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/hosts";
import {
  answersField,
  changedAnswers,
  lostAnswers,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/fields/checklist-answers";
import { knownRow } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/records/row-as-read";
import { translatePage, translatePageWords } from "#toolkit/core/texts";
import { beginningOf, define, type Item } from "#toolkit/toolkit";
import { EditView } from "../editview/edit-view.ts";
import { AnswerDraft, type AnswerInput, rememberReplaced, replacedBy } from "./answer-draft.ts";
import "./checklist-issue-indicator.ts";
import { CheckListSections } from "./checklist-sections.ts";
import { SectionBar } from "./section-bar.ts";

type SaveInfo = PageSave["additionalInfo"];

/** The page for answering a checklist, section by section. Each step is saved, so it can be continued later. */
export class CheckListEditView extends EditView {
  protected override readonly __logName = "CheckList Edit View";
  #bar!: SectionBar;
  #sections!: CheckListSections;
  #draft?: AnswerDraft;
  /** Answers from before the device shut down, kept until the checklist is loaded. */
  #earlierAnswers?: AnswerInput | null;

  get #checklist(): DPXChecklistPageMetaModel {
    return this.pageModel as DPXChecklistPageMetaModel;
  }

  override getLeftButton(): Item {
    const text = this.__application.getRoot()!._getPriorStateBackText() || translatePageWords("Back");
    return {
      xtype: "klor.button",
      iconCls: "icon-chevron-left klor-back-button",
      text,
      handler: () => void this.cancel(),
    };
  }

  /**
   * Returns nothing, so the page offers no button on the right; submitting has a card of its own.
   */
  override getRightButton(): undefined {}

  override createIssueIndicator(): void {
    super.createIssueIndicator("dpx.delivery.checklistissueindicator");
  }

  override createSectionContainer(page: DPXPageMetaModel): void {
    this.#sections = this.add<CheckListSections>(CheckListSections.create({ model: page, view: this }));
    // shown above the questions, but added after them, so that the tab key reaches it last
    this.#bar = this.add<SectionBar>(SectionBar.create({ view: this }));
    // The handler uses the bar, so it is attached only when the bar exists. It is also there
    // before the one-time listener of #saveOnTheWay, which counts on the focus having moved.
    this.#sections.on("activeitemchange", () => {
      this.updateSectionNavBar();
      this.__keyboardBeginning?.focus();
    });
  }

  /**
   * Undefined as long as there are no sections, or no card is active.
   */
  override get __keyboardBeginning(): HTMLElement | undefined {
    const section = this.#sections?.getActiveItem();
    return section && beginningOf(section);
  }

  getSectionModels(): DPXPageSection[] {
    return (this.pageModel.getHeaderMetaModel().getChildNode("sections") ?? []) as DPXPageSection[];
  }

  /** The section in which the checklist was left. */
  getActiveSectionIndex(): number {
    return this.pageModel.getRawPageMetaData().page.header.activeSectionIndex ?? 0;
  }

  /**
   * With three sections, index 1 gives the title followed by "(2/3)". Index 3 is the submit card,
   * which has no section, and so reads "Checklist Complete".
   */
  getSectionNavTitle(sections: DPXPageSection[], index: number): string {
    if (sections.length === 0) return translatePageWords("No Section is configured");
    const section = sections[index];
    return section ? `${section.title} (${index + 1}/${sections.length})` : translatePageWords("Checklist Complete");
  }

  getSubmitButton(): Item {
    return {
      xtype: "klor.button",
      cls: "x-main-button",
      text: translatePage("TAG0083", "Submit"),
      handler: () => this.doSubmitCheckList(),
    };
  }

  /**
   * Has to run after each change of card, since the bar shows where the sections stand.
   */
  updateSectionNavBar(): void {
    this.#bar.__follow(this.#sections);
  }

  doNextSection(): void {
    // Comes before the move, because it waits for the change of card that the move brings about.
    this.#saveOnTheWay();
    this.#sections.showNextItem();
  }

  doPreviousSection(): void {
    this.#saveOnTheWay();
    this.#sections.showPreviousItem();
  }

  /** Saves only once the other section has the focus, since a save takes the focus away and returns it to the same place. */
  #saveOnTheWay(): void {
    if (this.pageModel.isDisplayOnly) return;
    // Listens for one change only; otherwise every later move would save once for each earlier
    // one.
    this.#sections.on("activeitemchange", () => this.quickSave(), undefined, { single: true });
  }

  // Answers that aren't saved yet

  override async ready(): Promise<void> {
    await super.ready();
    // Null if there is no draft. The answers can't go into the page yet, so onDataUpdated picks
    // them up.
    if (!this.pageModel.isDisplayOnly) this.#earlierAnswers = await this.__draft.read();
  }

  override get __draft(): AnswerDraft {
    // One draft object serves the whole life of the view. It remembers the owner under which it
    // last wrote, and a new one made after the first save would look under the new id instead.
    this.#draft ??= new AnswerDraft(this.deliveryEngine);
    return this.#draft;
  }

  /** Empty, so that the page can close without a message: each step is saved, and the rest is in the draft. */
  override get __titleOfWork(): string {
    return "";
  }

  /** Takes only the changed answers: a colleague may answer the rest before the draft is restored. */
  override __takeInput(): AnswerInput | undefined {
    // If only Q2 went from "No" to "Yes", the result is Q2 with "Yes", and a "before" that holds
    // Q2 with "No" and the date of the version read. Undefined means that there is nothing to
    // keep.
    const record = this.dataModel!.getData()!.getRawValues();
    const answers = JSON.stringify(this.#checklist.getQuestionData(record));
    const known = knownRow(record);
    const changed = changedAnswers(known?.[answersField()], answers);
    if (Object.keys(changed).length === 0) return undefined;
    // Without a known row there is no earlier version to compare with, so "before" is left out.
    return known ? { ...changed, before: replacedBy(changed, known) } : changed;
  }

  override onDataUpdated(event: Event<DPXPageModel>): void {
    if (this.#earlierAnswers) this.#resume(event.data!, this.#earlierAnswers);
    // Cleared after the first update, so that a later one doesn't put the old answers over newer
    // ones.
    this.#earlierAnswers = undefined;
    super.onDataUpdated(event);
  }

  #resume(page: DPXPageModel, { before, ...answers }: AnswerInput): void {
    // The draft of a new checklist has no "before", and then there is no earlier version to
    // restore.
    if (before) rememberReplaced(page.getData()!.getRawValues(), before);
    for (const [question, answer] of Object.entries(answers)) page.setReferenceValueToPath(question, answer);
    const asked = this.#checklist.getQuestions().map(({ name }) => name);
    // The checklist may have lost questions since the draft was written, so the draft's answers
    // are compared with the names still asked.
    this.deliveryEngine.tellOfLostTexts(lostAnswers(answers, asked));
    page.noteChange();
    page.executeBinding();
  }

  // Saving

  protected override _getSaveRecordEventName(): "DPXDELIVERY.SAVE_CHECKLISTRECORD" {
    return "DPXDELIVERY.SAVE_CHECKLISTRECORD";
  }

  protected override _getSaveRecordAdditionalInfo(
    type: SaveInfo["eventType"] & string,
    parameters: SaveParameters,
  ): SaveInfo {
    // The section index counts the submit card too: with three sections it is 3 there.
    // CheckListSections limits it when the checklist is opened again.
    return {
      ...super._getSaveRecordAdditionalInfo(type, parameters),
      sfProcessId: this.deliveryEngine.additionalInfo.sfProcessId,
      activeSectionIndex: this.#sections.getActiveIndex(),
    };
  }

  protected override get _needTriggerAddRecentsEvent(): boolean {
    return false;
  }

  /** Checks the answers, and finishes the checklist. */
  doSubmitCheckList(): void {
    this.__logger.info("Performing Submit action");
    // Clears the issues of an earlier attempt, which may have been resolved since.
    this.issueIndicator.hide();
    void this.__triggerSaveRecordEvent("submit", RESPONDERS.save);
  }

  /** Saves the answers without checking them. */
  override quickSave(): void {
    this.__logger.info("Performing Checklist QuickSave action");
    this.issueIndicator.hide();
    // Takes the quickSave responder, unlike the other two saves, because the technician goes on
    // working in the page.
    void this.__triggerSaveRecordEvent("checklist quick save", RESPONDERS.quickSave, {
      toModelOnly: true,
    });
  }

  // Leaving

  override async confirmCancel(): Promise<unknown> {
    // With nothing loaded or nothing that can change, there is nothing to ask, so the page may
    // close at once.
    if (!this.dataModel || this.pageModel.isDisplayOnly) return "DISCARD";
    const ui = "klor-button-square";
    const text =
      "Tap Save to keep changes so you can work on this checklist later. Tap Discard Changes to lose changes.";
    const answer = await KLOR.Msg.confirm({
      title: translatePageWords("Save Changes?"),
      text: translatePageWords(text),
      buttons: [
        { text: translatePage("TAG0042", "Discard Changes"), itemId: "DISCARD", ui, cls: "x-danger-button" },
        { text: translatePage("TAG0078", "Save"), itemId: "SAVE", ui, cls: "x-main-button", autofocus: true },
      ],
    });
    // The save is started but not awaited. The caller gets the answer in either case.
    if (answer === "SAVE") this.saveNoValidation();
    return answer;
  }

  /** Saves the answers without checking them, and leaves the page. */
  saveNoValidation(): void {
    this.__logger.info("Performing Submit action");
    this.issueIndicator.hide();
    void this.__triggerSaveRecordEvent("saveNoValidation", RESPONDERS.save, { toModelOnly: true });
  }
}

define(
  "com.tarvonel.client.dpxdelivery.ui.largemodern.checklistview.CheckListEditView",
  "dpx.delivery.checklisteditview",
  CheckListEditView,
);
