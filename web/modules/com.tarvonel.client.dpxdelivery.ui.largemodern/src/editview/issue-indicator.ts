/*
 * Gives the shared indicator its count text, its list and the settings of its rows. Each row
 * starts from _getIssueItemConfig, which modules can override, and __createItem completes it. The
 * rows' xtype is an option, so another row class can be used without changing this one.
 */
import { KLOR } from "#lib/utils";
import {
  type Issue,
  type IssueType,
  IssueIndicator as SharedIndicator,
} from "#modules/com.tarvonel.client.dpxdelivery/src/screens/edit/issue-indicator";
import { translatePageWords } from "#toolkit/core/texts";
import { type Accessors, type Defaults, define, type ItemSettings } from "#toolkit/toolkit";

/** The settings of a row in the list. */
export interface IssueItemConfig extends ItemSettings {
  /**
   * The indicator that the row belongs to. What a tap does is in issueHandler.
   */
  handler: SharedIndicator;
  issueType: IssueType;
  /** What the row says, as plain text. */
  message?: string;
  issueHandler: () => void;
  issue?: Issue;
  /** Whether the technician has already confirmed the warning. */
  confirmed?: boolean;
}

/** The list opens over the line. A tap on an issue goes to its cause. */
export interface IssueIndicator extends Accessors<{ issueIndicatorItemType: string }> {}
export class IssueIndicator extends SharedIndicator {
  protected readonly __listPosition = "tc-tc?";
  static override readonly options: Defaults<IssueIndicator> = {
    ...SharedIndicator.options,
    issueIndicatorItemType: "dpx.delivery.issueindicatoritem",
  };

  /**
   * One issue gives "1 Issue Found" and three give "3 Issues Found", each with the translation's
   * leading space.
   */
  protected __countText(count: number): string {
    const message = count === 1 ? translatePageWords("Issue Found") : translatePageWords("Issues Found");
    return KLOR.string.substitute(translatePageWords(" {{count}} {{message}}"), { count, message });
  }

  /**
   * The button with the count stands above the rows and closes the list again.
   */
  protected __createList(issues: ItemSettings[], text: string): ItemSettings[] {
    return [
      { xtype: "klor.button", cls: "dpx-issues transparent-button", text, handler: () => this.__closeList() },
      { xtype: "klor.label", cls: "dpx-issue-hint", text: translatePageWords("Tap/Click on issue to see it on form") },
      ...issues,
    ];
  }

  protected __createItem(issueType: IssueType, issue: Issue, confirmed: boolean): IssueItemConfig {
    // The issue is added after the overridable method has run, so a row whose message was changed
    // still knows the original, by which its warning is confirmed.
    return { ...this._getIssueItemConfig(issueType, issue), issue, confirmed };
  }

  protected _getIssueItemConfig(issueType: IssueType, issue: Issue): IssueItemConfig {
    return {
      xtype: this.getIssueIndicatorItemType(),
      handler: this,
      issueType,
      message: issue.message,
      issueHandler: () => this.issueHandlerWrap(issue.errorCorrectionhandler),
    };
  }
}

define(
  "com.tarvonel.client.dpxdelivery.ui.largemodern.editview.IssueIndicator",
  "dpx.delivery.issueindicator",
  IssueIndicator,
);
