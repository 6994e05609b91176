import { KLOR } from "#lib/utils";
import type { PageSave } from "#modules/com.tarvonel.client.dpxdelivery/src/commands/save-target-record";
import type { DPXPageMetaModel } from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import { translate } from "#modules/com.tarvonel.client.dpxdelivery/src/translate";
import { define, type Item } from "#toolkit/toolkit";
import type { SaveParameters } from "../api/hosts.ts";
import { EditView } from "../editview/edit-view.ts";
import { CheckListSections } from "./checklist-sections.ts";
import { SectionBar } from "./section-bar.ts";

type SaveInfo = PageSave["additionalInfo"];

/** Answers a checklist, section by section. Each step is saved, so that it can be left and taken up again at any time. */
export class CheckListEditView extends EditView {
  #sections!: CheckListSections;

  protected override getLeftButton(): Item {
    const text = this.application.getRoot()!._getPriorStateBackText() || translate("TODO", "Back");
    return {
      xtype: "klor.button",
      iconCls: "icon-chevron-left klor-back-button",
      text,
      handler: () => void this.cancel(),
    };
  }

  protected override getRightButton(): undefined {}

  protected override createSectionContainer(page: DPXPageMetaModel): void {
    const bar = this.add<SectionBar>(SectionBar.create({ model: page, turn: (step) => this.#turn(step) }));
    this.#sections = this.add<CheckListSections>(CheckListSections.create({ model: page, view: this }));
    this.#sections.on("activeitemchange", () => bar.showSection(this.#sections.getActiveIndex()));
  }

  #turn(step: 1 | -1): void {
    this.#sections.setActiveItem(this.#sections.getActiveIndex() + step);
    if (!this.pageModel.isDisplayOnly) this.quickSave();
  }

  // Saving

  protected override _getSaveRecordEventName(): "DPXDELIVERY.SAVE_CHECKLISTRECORD" {
    return "DPXDELIVERY.SAVE_CHECKLISTRECORD";
  }

  protected override _getSaveRecordAdditionalInfo(
    type: SaveInfo["eventType"] & string,
    parameters: SaveParameters,
  ): SaveInfo {
    return {
      ...super._getSaveRecordAdditionalInfo(type, parameters),
      sfProcessId: this.deliveryEngine.additionalInfo.sfProcessId,
      activeSectionIndex: this.#sections.getActiveIndex(),
    };
  }

  protected override get _needTriggerAddRecentsEvent(): boolean {
    return false;
  }

  /** Checks the answers, and is done with them. */
  submit(): void {
    this.issueIndicator.hide();
    void this.__triggerSaveRecordEvent("submit", this.onSaveTargetRecordComplete);
  }

  /** Puts the answers away as they are. */
  override quickSave(): void {
    this.issueIndicator.hide();
    void this.__triggerSaveRecordEvent("checklist quick save", this.onQuickSaveTargetRecordComplete, {
      toModelOnly: true,
    });
  }

  // Leaving

  protected override async askToLeave(): Promise<unknown> {
    if (!this.dataModel || this.pageModel.isDisplayOnly) return "DISCARD";
    const ui = "klor-button-square";
    const text =
      "Tap Save to keep changes so you can work on this checklist later. Tap Discard Changes to lose changes.";
    const answer = await KLOR.Msg.confirm({
      title: translate("TODO", "Save Changes?"),
      text: translate("TODO", text),
      buttons: [
        { text: translate("TAG0042", "Discard Changes"), itemId: "DISCARD", ui },
        { text: translate("TAG0078", "Save"), itemId: "SAVE", ui, cls: "x-main-button" },
      ],
    });
    if (answer === "SAVE") this.#saveAndLeave();
    return answer;
  }

  #saveAndLeave(): void {
    this.issueIndicator.hide();
    void this.__triggerSaveRecordEvent("saveNoValidation", this.onSaveTargetRecordComplete, { toModelOnly: true });
  }
}

define(
  "com.tarvonel.client.dpxdelivery.ui.largemodern.checklistview.CheckListEditView",
  "dpx.delivery.checklisteditview",
  CheckListEditView,
);
