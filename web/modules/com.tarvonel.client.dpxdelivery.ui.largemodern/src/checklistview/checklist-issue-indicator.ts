/** The issues of a checklist, each with the number of its question. */
import type { Issue, IssueType } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/edit/issue-indicator";
import { KLORButton } from "#modules/com.tarvonel.client.ui.components.modern/src/controls";
import { type ButtonOptions, type Defaults, define, type ItemSettings } from "#toolkit/toolkit";
import { IssueIndicator, IssueIndicatorItem, type IssueItemConfig } from "../editview.ts";

/**
 * Travels from the issue through the item's settings to the button, which shows it.
 */
interface QuestionNumber {
  /** Missing if the issue doesn't concern a question. */
  questionNumber?: number;
}

class ChecklistIssueIndicator extends IssueIndicator {
  /**
   * Names the item class below by its xtype. With the inherited type, the question number would be
   * passed on but not shown.
   */
  static override readonly options: Defaults<ChecklistIssueIndicator> = {
    ...IssueIndicator.options,
    issueIndicatorItemType: "dpx.delivery.checklistissueindicatoritem",
  };

  /**
   * The number comes from the validation handler in the question builder, which adds it to each
   * failed verdict.
   */
  protected override _getIssueItemConfig(issueType: IssueType, issue: Issue): IssueItemConfig & QuestionNumber {
    return { ...super._getIssueItemConfig(issueType, issue), questionNumber: issue.questionNumber };
  }
}

class ChecklistIssueIndicatorItem extends IssueIndicatorItem<IssueItemConfig & QuestionNumber> {
  /**
   * Keeps the inherited button settings and changes only the type, so that the button knows what
   * to do with the number.
   */
  protected override _getButtonConfig(): ItemSettings {
    const { questionNumber } = this.__settings;
    return { ...super._getButtonConfig(), xtype: "dpx.delivery.checklistissueindicatorbutton", questionNumber };
  }
}

class ChecklistIssueIndicatorItemButton extends KLORButton<ButtonOptions & QuestionNumber> {
  static override readonly options: Defaults<ChecklistIssueIndicatorItemButton> = {
    ...KLORButton.options,
    questionNumber: undefined,
  };

  /**
   * Questions are numbered from 1, so an empty badge stands only for an issue without a question.
   */
  protected updateQuestionNumber(questionNumber?: number): void {
    this.setBadgeText(questionNumber ? String(questionNumber) : "");
  }
}

const checklistview = "com.tarvonel.client.dpxdelivery.ui.largemodern.checklistview";
const indicator = "dpx.delivery.checklistissueindicator";
// The suffixes "item" and "button" have to yield exactly the xtypes that the classes above name in
// their settings.
define(`${checklistview}.ChecklistIssueIndicator`, indicator, ChecklistIssueIndicator);
define(`${checklistview}.ChecklistIssueIndicatorItem`, `${indicator}item`, ChecklistIssueIndicatorItem);
define(`${checklistview}.ChecklistIssueIndicatorItemButton`, `${indicator}button`, ChecklistIssueIndicatorItemButton);
