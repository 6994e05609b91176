/*
 * Shows a share of work as a toolkit progress bar with its own line of text, which is also passed
 * on as the value that assistive technology reads out.
 */
import { Progressbar, type ProgressbarOptions } from "#toolkit/shared/controls";

/** Shows the progress from 0 to 1, and the current step. */
export class KLORProgressBar extends Progressbar {
  readonly #text = Object.assign(document.createElement("div"), { className: "explorer-bar-text" });

  protected override __construct(): void {
    super.__construct();
    this.element.classList.add("explorer-bar");
    this.element.append(this.#text);
    const { value = 0, text } = this.__settings as ProgressbarOptions & { value?: number; text?: string };
    this.updateProgress(value, text);
  }

  /** The share is from 0 to 1. */
  override updateProgress(share: number, text = ""): void {
    // The inherited method gets a whole percentage: a share of 0.456 becomes 46.
    super.updateProgress(Math.round(share * 100));
    this.#text.textContent = text;
    this.element.ariaValueText = text;
  }
}
