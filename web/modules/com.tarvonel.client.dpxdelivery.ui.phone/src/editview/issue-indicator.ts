/*
 * Builds the list of issues for phones: a translated count, a panel for each issue, and a closing
 * button after the last one. Showing the issues also starts a timer, which opens the list by
 * itself once the line above the page has had time to appear.
 */
import { KLOR } from "#lib/utils";
import {
  type Issue,
  IssueIndicator,
  type IssueType,
  markupOf,
} from "#modules/com.tarvonel.client.dpxdelivery/src/screens/edit";
import { translatePage, translatePageWords } from "#toolkit/core/texts";
import { define, type ItemSettings } from "#toolkit/toolkit";

/** How long it takes until the line above the page is visible, in milliseconds. */
const OPENING = 500;

/** Its list opens below the line, without a tap. */
class PhoneIssueIndicator extends IssueIndicator {
  protected readonly __listPosition = "tc-bc?";

  protected __countText(count: number): string {
    return KLOR.string.substitute(translatePage("TAG0025", "{{count}} Issues Found"), { count });
  }

  protected __createList(issues: ItemSettings[]): ItemSettings[] {
    const close = {
      xtype: "klor.iconbutton",
      iconName: "arrow_up",
      transparent: true,
      ariaLabel: translatePageWords("Close"),
      handler: () => this.__closeList(),
    };
    return [...issues, close];
  }

  protected __createItem(issueType: IssueType, issue: Issue, isConfirmed: boolean): ItemSettings {
    // An issue without a message counts as having an empty one, so the tick is created with a
    // string in either case.
    const { message = "" } = issue;
    const text = `<span class="x-button-icon icon-${issueType}"></span><span>${markupOf(issue)}</span>`;
    const tick = this.__createTick(message, isConfirmed);
    const { errorCorrectionhandler: correct } = issue;
    const way = { cls: "dpx-leads-on", iconCls: "icon-chevron-right", iconAlign: "right" };
    // An issue with a correction handler becomes a button that runs it through issueHandlerWrap.
    // Without one, a tap would have nothing to do, so it is a plain label.
    const label = correct
      ? { xtype: "klor.button", ...way, text, handler: () => this.issueHandlerWrap(correct) }
      : { xtype: "klor.label", text };
    return {
      xtype: "klor.verticalpanel",
      cls: `dpx-issue dpx-issue-${issueType}`,
      halign: "full",
      items: issueType === "warning" ? [label, tick] : [label],
    };
  }

  override showIssues(): void {
    super.showIssues();
    // The checks run when the timer fires, not when it is set: by then the page may be gone or the
    // indicator hidden again.
    setTimeout(() => this.isDestroyed || this.isHidden() || this.__openList(), OPENING);
  }
}

define(
  "com.tarvonel.client.dpxdelivery.ui.phone.editview.IssueIndicator",
  "dpx.delivery.issueindicator",
  PhoneIssueIndicator,
);
