import { KLOR } from "#lib/utils";
import { translate } from "#modules/com.tarvonel.client.dpxdelivery/src/translate";
import {
  KLORLabel,
  type KLORPanel,
  type LabelOptions,
} from "#modules/com.tarvonel.client.ui.components.modern/src/controls";
import { define, type ItemSettings } from "#toolkit/toolkit";

/** Why a page can't be saved as it is, or what should be looked at before. */
export interface Issue {
  message?: string;
  /** Of the question that it is about, in a checklist. */
  questionNumber?: number;
  /** Brings the cause into view. */
  errorCorrectionhandler?: (...parameters: unknown[]) => void;
}

export interface Issues {
  errors: Issue[];
  warnings: Issue[];
}

export type IssueType = "error" | "warning";

/** What a row of the list is made of. */
export interface IssueItemConfig extends ItemSettings {
  handler: IssueIndicator;
  issueType: IssueType;
  message?: string;
  questionNumber?: number;
  issueHandler: () => void;
  /** The technician has confirmed the warning before. */
  confirmed?: boolean;
}

/** One line above a page that counts its issues. A tap opens the list, where warnings can be confirmed. */
export class IssueIndicator extends KLORLabel {
  static override readonly options: LabelOptions & Record<string, unknown> = { hidden: true, cls: "dpx-issues" };

  /** What the rows are. */
  get issueIndicatorItemType(): string {
    return "dpx.delivery.issueindicatoritem";
  }

  /** By message. */
  readonly #confirmations = new Map<string, boolean>();
  #panel?: KLORPanel;

  protected override initialize(): void {
    super.initialize();
    const { element, lifetime: signal } = this;
    Object.assign(element, { role: "button", tabIndex: 0, ariaHasPopup: "dialog" });
    element.addEventListener("click", () => this.#panel?.showBy(this, "tc-tc?"), { signal });
    const press = (event: KeyboardEvent) => {
      if (event.key !== "Enter" && event.key !== " ") return;
      event.preventDefault();
      element.click();
    };
    element.addEventListener("keydown", press, { signal });
  }

  /** Prepares the list; the line itself is shown by `showIssues`. */
  setIssues(issues?: Issues): void {
    if (!issues) return;
    const { errors, warnings } = issues;
    this.#forgetOthers(warnings);
    const text = countText(errors.length + warnings.length);
    this.setText(text);
    this.#panel?.destroy();
    this.#panel = KLOR.create("klor.panel", {
      cls: "dpx-issue-panel",
      modal: true,
      hideOnMaskTap: true,
      width: "80%",
      scrollable: "vertical",
      layout: { type: "vbox", align: "stretch" },
      items: [
        {
          xtype: "klor.button",
          cls: "dpx-issues transparent-button",
          text,
          handler: () => this.#panel?.hide(),
        },
        { xtype: "klor.label", cls: "dpx-issue-hint", text: translate("TODO", "Tap/Click on issue to see it on form") },
        ...errors.map((error) => this._getIssueItemConfig("error", error)),
        ...warnings.map((warning) => ({
          ...this._getIssueItemConfig("warning", warning),
          confirmed: this.#confirmations.get(warning.message ?? ""),
        })),
      ],
    });
  }

  /** Warnings with the same text share their tick. One that is gone has to be confirmed anew when it comes back. */
  #forgetOthers(warnings: Issue[]): void {
    const confirmed = new Map(this.#confirmations);
    this.#confirmations.clear();
    for (const { message = "" } of warnings) this.#confirmations.set(message, confirmed.get(message) ?? false);
  }

  showIssues(): void {
    this.show();
  }

  /** Whether a warning is left without a tick. Errors have none. */
  hasUnconfirmedIssues(): boolean {
    return [...this.#confirmations.values()].includes(false);
  }

  getConfirmedWarnings(): string[] {
    return [...this.#confirmations].filter(([, isConfirmed]) => isConfirmed).map(([message]) => message);
  }

  confirmWarning(message: string, isConfirmed: boolean): void {
    this.#confirmations.set(message, isConfirmed);
  }

  /** Closes the list and brings the cause into view, where there is one to be seen. */
  issueHandlerWrap(correct?: Issue["errorCorrectionhandler"], ...parameters: unknown[]): void {
    if (!correct) return;
    this.#panel?.hide();
    correct(...parameters);
  }

  protected _getIssueItemConfig(issueType: IssueType, issue: Issue): IssueItemConfig {
    const { message, questionNumber, errorCorrectionhandler } = issue;
    return {
      xtype: this.issueIndicatorItemType,
      handler: this,
      issueType,
      message,
      questionNumber,
      issueHandler: () => this.issueHandlerWrap(errorCorrectionhandler),
    };
  }

  override destroy(): void {
    this.#panel?.destroy();
    super.destroy();
  }
}

function countText(count: number): string {
  const message = count === 1 ? translate("TODO", "Issue Found") : translate("TODO", "Issues Found");
  return KLOR.string.substitute(translate("TODO", " {{count}} {{message}}"), { count, message });
}

define(
  "com.tarvonel.client.dpxdelivery.ui.largemodern.editview.IssueIndicator",
  "dpx.delivery.issueindicator",
  IssueIndicator,
);
