import { BaseObject, ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import { type Component, viewport } from "#toolkit/toolkit";

class Module extends ModuleActivator {
  static instance: Module;

  constructor() {
    super();
    Module.instance = this;
  }

  /** From here on there is a screen to put things on. */
  override beforeInitialize(): void {
    viewport();
  }
}

/** Answers every text as it is, for pages whose application brings no translations. */
class TranslationService extends BaseObject {
  getDictionary(_name: string): { T(tag: string, text?: string): string | undefined } {
    return { T: (_tag, text) => text };
  }
}

/** A mask over a component, for screens that show and hide it by themselves. */
class LoadMask extends BaseObject {
  readonly #parent: Component;
  #zIndex = "";

  constructor({ parent }: { parent: Component }) {
    super();
    this.#parent = parent;
  }

  show(): void {
    this.#parent.setMasked({ message: "Loading..." });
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

const impl = KLOR.Package("com.tarvonel.client.ui.components.modern.impl");
impl.Class("Module", Module);
impl.Class("TranslationService", TranslationService);
KLOR.Package("com.tarvonel.client.ui.components.utils").Class("LoadMask", LoadMask);
