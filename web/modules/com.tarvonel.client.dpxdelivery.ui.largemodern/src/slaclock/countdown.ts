import { KLORLabel } from "#modules/com.tarvonel.client.ui.components.modern/src/controls";
import type { LabelOptions } from "#toolkit/toolkit";
import { writeRemaining } from "./remaining-time.ts";

export interface CountdownOptions extends LabelOptions {
  deadline: Date;
  /** Called each time the remaining time is updated. */
  tick(): void;
}

/** Shows how much time is left, second by second, until there is none or the label is gone. */
export class Countdown extends KLORLabel<CountdownOptions> {
  override initialize(): void {
    super.initialize();
    this.#tick();
  }

  #tick(): void {
    if (this.isDestroyed) return;
    this.__settings.tick();
    const left = Math.max(this.__settings.deadline.getTime() - Date.now(), 0);
    this.setText(writeRemaining(Math.ceil(left / 1000)));
    if (left > 0) setTimeout(() => this.#tick(), left % 1000 || 1000);
  }
}
