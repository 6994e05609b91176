import { Component, type ComponentOptions, type Defaults, texts } from "#toolkit/toolkit";
import { shareWidget } from "../vocabulary.ts";

declare module "#lib/utils" {
  interface Classes {
    "klor.progressbar": typeof Progressbar;
    "klor.progressbarnew": typeof KLORProgressBarNew;
  }
}

export interface ProgressbarOptions extends ComponentOptions {
  /** Replaces the frame's style class. */
  containerCls?: string;
  /** The same for the filled part. */
  barCls?: string;
  /** What is in progress, for a screen reader. */
  message?: string;
  /** Shows movement even during a long step. */
  busy?: boolean;
}

export class Progressbar extends Component<ProgressbarOptions> {
  static override readonly options: Defaults<Progressbar> = { ...Component.options, busy: undefined };

  readonly #frame = document.createElement("div");
  readonly #bar = document.createElement("span");

  protected override __construct(): void {
    const { containerCls = "klor-progressbar", barCls = "klor-progressbar" } = this.__settings;
    this.#frame.className = containerCls;
    this.#bar.className = barCls;
    this.#frame.append(this.#bar);
    this.element.append(this.#frame);
    this.element.role = "progressbar";
    super.__construct();
    this.updateProgress(0);
  }

  protected updateBusy(isBusy: boolean): void {
    this.element.classList.toggle("klor-progress-busy", isBusy);
  }

  /** In percent. Anything above 100 counts as 100. */
  updateProgress(percentage: number): void {
    const share = Math.min(percentage, 100);
    this.#bar.style.width = `${share}%`;
    this.element.ariaValueNow = String(share);
    // said anew each time, since the bar may be older than the texts in the technician's language
    this.element.ariaLabel = this.getAriaLabel() ?? this.__settings.message ?? texts.progress;
  }
}

export class KLORProgressBarNew extends Progressbar {
  static override readonly options: Defaults<KLORProgressBarNew> = { ...Progressbar.options, ui: "klor-default" };
}

shareWidget("controls.impl.Progressbar", "klor.progressbar", Progressbar);
shareWidget("controls.impl.KLORProgressBarNew", "klor.progressbarnew", KLORProgressBarNew);
