import { translateWords } from "#modules/com.tarvonel.client.asterwell.utils/src/translation";

/** Counts the calls that block the screen. A spinning ring shows until all of them have ended. */
export class Blocks {
  #count = 0;
  #ring?: HTMLElement;

  block(): void {
    this.#count++;
    if (this.#ring) return;
    this.#ring = Object.assign(document.createElement("div"), {
      id: "spincenter",
      role: "status",
      ariaLabel: translateWords("Please wait"),
    });
    this.#ring.append(Object.assign(document.createElement("div"), { className: "x-spinner" }));
    document.body.append(this.#ring);
  }

  unblock(): void {
    this.#count = Math.max(this.#count - 1, 0);
    if (this.#count > 0) return;
    this.#ring?.remove();
    this.#ring = undefined;
  }
}
