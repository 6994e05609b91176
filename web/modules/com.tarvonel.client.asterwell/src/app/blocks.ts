import { translateWords } from "#modules/com.tarvonel.client.asterwell.utils/src/translation";

/** Counts who blocks the screen. A ring turns as long as anybody does. */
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
