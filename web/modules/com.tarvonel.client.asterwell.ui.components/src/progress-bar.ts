import { Progressbar } from "#toolkit/shared/controls";

/** Shows the progress from 0 to 1, and the current step. */
export class KLORProgressBar extends Progressbar {
  readonly #text = Object.assign(document.createElement("div"), { className: "explorer-bar-text" });

  protected override __construct(): void {
    super.__construct();
    this.element.classList.add("explorer-bar");
    this.element.append(this.#text);
  }

  showStep(share: number, text: string): void {
    this.updateProgress(Math.round(share * 100));
    this.#text.textContent = text;
    this.element.ariaValueText = text;
  }
}
