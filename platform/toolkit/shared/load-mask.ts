/*
 * Masks a parent component with the loading text and unmasks it, keeping the z-index between the
 * two.
 */
import { BaseObject } from "#lib/api";
import { type Component, texts } from "#toolkit/toolkit";

/** A mask over a component, which screens show and hide themselves. */
export class LoadMask extends BaseObject {
  readonly #parent: Component;
  #zIndex = "";

  constructor({ parent }: { parent: Component }) {
    super();
    this.#parent = parent;
  }

  show(): void {
    this.#parent.setMasked({ message: texts.loading });
    // Comes after setMasked, as the style needs a mask element; this also applies a z-index that
    // was set while none existed.
    this.setZIndex(this.#zIndex);
  }

  hide(): void {
    this.#parent.setMasked(false);
  }

  setZIndex(zIndex: number | string): void {
    this.#zIndex = String(zIndex);
    const mask = this.#parent.element.querySelector<HTMLElement>(":scope > .x-mask");
    if (mask) mask.style.zIndex = this.#zIndex;
  }
}
