/*
 * Draws one issue as a row: a button with the text and, for a warning, a tick beside it. The
 * button calls issueHandler, while the tick is made by the indicator that the row receives as its
 * handler.
 */
import { type Issue, markupOf } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/edit/issue-indicator";
import { KLORContainer } from "#modules/com.tarvonel.client.ui.components.modern/src/controls";
import { type ContainerOptions, define, type ItemSettings } from "#toolkit/toolkit";
import type { IssueItemConfig } from "./issue-indicator.ts";

/** An issue in the list. A tap goes to its cause, and a tick confirms a warning. */
export class IssueIndicatorItem<
  Options extends IssueItemConfig & ContainerOptions = IssueItemConfig & ContainerOptions,
> extends KLORContainer<Options> {
  protected override __prepare(settings: Options): Options {
    // Here, handler is the indicator and not a tap callback, so it is kept out of the options.
    // initialize reads it from __settings instead.
    const { handler: _handler, ...others } = settings;
    const cls = `dpx-issue dpx-issue-${settings.issueType}`;
    return { ...others, cls, layout: { type: "hbox", align: "center" } } as unknown as Options;
  }

  override initialize(): void {
    super.initialize();
    const { handler: indicator, issueType, confirmed = false } = this.__settings;
    this.add(this._getButtonConfig());
    if (issueType === "warning") this.add(indicator.__createTick(this.#issue.message ?? "", confirmed));
  }

  get #issue(): Issue {
    // A row that was given only a message gets an issue made from it.
    const { message, issue = { message } } = this.__settings;
    return issue;
  }

  protected _getButtonConfig(): ItemSettings {
    // If the row's message differs from the issue's own, as in "No. 7: No parts" for "No parts",
    // the button shows the row's. The tick keeps using the issue's.
    const { issueType, message, issueHandler } = this.__settings;
    return {
      xtype: "klor.button",
      flex: 4,
      text: markupOf(message === this.#issue.message ? this.#issue : { message }),
      iconCls: `icon-${issueType}`,
      handler: () => issueHandler(),
    };
  }
}

define(
  "com.tarvonel.client.dpxdelivery.ui.largemodern.editview.IssueIndicatorItem",
  "dpx.delivery.issueindicatoritem",
  IssueIndicatorItem,
);
