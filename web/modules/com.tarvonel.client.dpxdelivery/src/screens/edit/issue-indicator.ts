import { escapeMarkup, KLOR } from "#lib/utils";
import { translatePage } from "#toolkit/core/texts";
import { KLORLabel, type KLORPanel } from "#toolkit/shared/controls";
import type { Defaults, ItemSettings } from "#toolkit/toolkit";

/** A line that breaks a rule: its section's key, and its position there, since unsaved copies have no id. */
export interface WrongLine {
  section: string;
  id?: string;
  place: number;
}

/** Why a page can't be saved as it is, or what the technician should check first. */
export interface Issue {
  message?: string;
  /** The message of a rule as sanitized markup, with its bold words and lists. */
  markup?: string;
  /** In a checklist, the number of the question concerned. */
  questionNumber?: number;
  line?: WrongLine;
  /** Brings the cause into view. */
  errorCorrectionhandler?: (...parameters: unknown[]) => void;
}

export interface Issues {
  errors: Issue[];
  warnings: Issue[];
}

/** Whether the technician has confirmed each warning, by message. */
export type Ticks = Map<string, boolean>;

/** Issues for the list of a page, which keeps the ticks: fields, formulas and rules take turns in one list. */
export interface ListedIssues extends Issues {
  ticks: Ticks;
}

/** As other modules report issues: without the kinds that there are none of. */
export type ReportedIssues = { [Kind in keyof Issues]?: Issues[Kind] | null };

export type IssueType = "error" | "warning";

/** Rules report markup. This adds its plain text, which identifies warnings and is read out by screen readers. */
export function readMarkup({ errors, warnings }: Issues): Issues {
  const read = (issue: Issue): Issue => {
    const { content } = Object.assign(document.createElement("template"), { innerHTML: issue.message });
    return { ...issue, markup: issue.message, message: content.textContent ?? "" };
  };
  return { errors: errors.map(read), warnings: warnings.map(read) };
}

export function allKinds({ errors, warnings }: ReportedIssues): Issues {
  return { errors: errors ?? [], warnings: warnings ?? [] };
}

export function markupOf({ markup, message = "" }: Issue): string {
  return markup ?? escapeMarkup(message);
}

/** Makes the line and its list look less severe when there are only warnings. */
const ONLY_WARNINGS = "dpx-only-warnings";

/** A line above a page that says how many issues there are. A tap opens their list, where warnings can be confirmed. */
export abstract class IssueIndicator extends KLORLabel {
  static override readonly options: Defaults<IssueIndicator> = {
    ...KLORLabel.options,
    hidden: true,
    cls: "dpx-issues",
  };

  #ticks: Ticks = new Map();
  #panel?: KLORPanel;
  #hasErrors = false;
  /** The control that had the focus when the line appeared: the button that saves. */
  #saver?: HTMLElement;

  override initialize(): void {
    super.initialize();
    const { element, __lifetime: signal } = this;
    Object.assign(element, { role: "button", tabIndex: 0, ariaHasPopup: "dialog" });
    element.addEventListener("click", () => this.__openList(), { signal });
    const press = (event: KeyboardEvent) => {
      if (event.key !== "Enter" && event.key !== " ") return;
      event.preventDefault();
      element.click();
    };
    element.addEventListener("keydown", press, { signal });
  }

  /** The text of the line. */
  protected abstract __countText(count: number): string;

  protected abstract __createItem(issueType: IssueType, issue: Issue, isConfirmed: boolean): ItemSettings;

  /** The contents of the list; `issues` are its rows. */
  protected abstract __createList(issues: ItemSettings[], text: string): ItemSettings[];

  /** Where the list opens. */
  protected abstract readonly __listPosition: string;

  __openList(): void {
    this.#panel?.showBy(this, this.__listPosition);
  }

  __closeList(): void {
    this.#panel?.hide();
  }

  /** Closes the list and scrolls to the cause, if it can be shown. */
  issueHandlerWrap(correct?: Issue["errorCorrectionhandler"], ...parameters: unknown[]): void {
    if (!correct) return;
    this.__closeList();
    correct(...parameters);
  }

  /** Prepares the list; the line itself is shown by `showIssues`. */
  setIssues(issues?: (ReportedIssues & { ticks?: Ticks }) | null): void {
    if (!issues) return;
    const { errors, warnings } = allKinds(issues);
    if (issues.ticks) this.#ticks = issues.ticks;
    this.#forgetOthers(warnings);
    this.#hasErrors = errors.length > 0;
    this.toggleCls(ONLY_WARNINGS, !this.#hasErrors);
    const text = this.__countText(errors.length + warnings.length);
    this.setText(text);
    this.#panel?.destroy();
    const rows = [
      ...errors.map((error) => this.__createItem("error", error, false)),
      ...warnings.map((warning) =>
        this.__createItem("warning", warning, this.#ticks.get(warning.message ?? "") === true),
      ),
    ];
    this.#panel = KLOR.create("klor.panel", {
      cls: `dpx-issue-panel ${this.#hasErrors ? "" : ONLY_WARNINGS}`,
      ariaLabel: text,
      modal: true,
      hideOnMaskTap: true,
      width: "80%",
      scrollable: "vertical",
      layout: { type: "vbox", align: "stretch" },
      items: this.__createList(rows, text),
    });
    const next = this.#hasErrors ? ".dpx-issue button" : ".dpx-confirm input";
    const beginning = this.#panel!.element.querySelector<HTMLElement>(next);
    if (beginning) beginning.autofocus = true; // otherwise the focus would be on the control that closes the list
  }

  /** A box that confirms a warning. After the last one the list closes and the line goes, since the page can then be saved. */
  __createTick(message: string, isConfirmed: boolean): ItemSettings {
    const label = translatePage("TAG0037", "Confirm");
    const confirm = (_box: unknown, isChecked: boolean) => {
      this.confirmWarning(message, isChecked);
      if (this.#hasErrors || this.hasUnconfirmedIssues()) return;
      this.__closeList();
      this.hide();
      this.#saver?.focus();
    };
    return {
      xtype: "klor.field.checkbox",
      cls: "dpx-confirm",
      label,
      labelAlign: "right",
      ariaLabel: `${label}: ${message}`,
      checked: isConfirmed,
      listeners: { change: confirm },
    };
  }

  /** Warnings with the same text share a tick. A warning that disappears and returns has to be confirmed again. */
  #forgetOthers(warnings: Issue[]): void {
    const earlier = new Map(this.#ticks);
    this.#ticks.clear();
    for (const { message = "" } of warnings) this.#ticks.set(message, earlier.get(message) ?? false);
  }

  /** Takes the focus, so that nobody misses the line, unless somebody is typing. */
  showIssues(): void {
    this.show();
    const { activeElement } = document;
    if (activeElement === this.element) return;
    this.#saver = activeElement as HTMLElement;
    if (!activeElement?.matches(":read-write")) this.element.focus();
  }

  /** Whether a warning is still unconfirmed. Errors can't be confirmed. */
  hasUnconfirmedIssues(): boolean {
    return [...this.#ticks.values()].includes(false);
  }

  confirmWarning(message: string, isConfirmed: boolean): void {
    this.#ticks.set(message, isConfirmed);
  }

  override destroy(): void {
    this.#panel?.destroy();
    super.destroy();
  }
}
