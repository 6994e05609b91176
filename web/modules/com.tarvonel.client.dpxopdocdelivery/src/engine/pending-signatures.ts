import { BaseObject } from "#lib/api";
import { KLOR } from "#lib/utils";
import { Constants } from "../constants.ts";
import type { DeliveryEngineImpl } from "./delivery-engine.ts";

const FINISH_BUTTON = "klor_finalize";

/** The signatures without which a document can't be finished. */
export class PendingSignatures extends BaseObject {
  readonly #missing = new Set<string>();
  readonly #mandatory = new Set<string>();

  constructor(private readonly engine: DeliveryEngineImpl) {
    super();
  }

  addItem(key: string, _value?: string): void {
    this.#mandatory.add(key);
    this.#missing.add(key);
    this.#allowFinishing(false);
  }

  removeItem(key: string): void {
    this.#missing.delete(key);
    if (!this.isPending()) this.#allowFinishing(true);
  }

  /** Called when somebody has erased their signature. */
  restoreItem(key: string): void {
    if (this.#mandatory.has(key)) this.addItem(key);
  }

  /**
   * Stops waiting for signatures that nobody can give: a template may ask for one and yet, by a condition, hide or leave out
   * its place.
   */
  forgetUnplaced(): void {
    const root = this.engine.getRoot();
    const places = (key: string) => [...root.querySelectorAll(`#${CSS.escape(key)}`)];
    for (const key of [...this.#missing].filter((key) => places(key).every(isHidden))) this.removeItem(key);
  }

  isPending(): boolean {
    return this.#missing.size > 0;
  }

  /** Where people still have to sign, from top to bottom. A template may repeat a place; the first one stands for all. */
  get places(): HTMLElement[] {
    const places = new Map<string, HTMLElement>();
    for (const place of this.engine.getRoot().querySelectorAll<HTMLElement>("[id]")) {
      if (this.#missing.has(place.id) && !places.has(place.id) && !isHidden(place)) places.set(place.id, place);
    }
    return [...places.values()];
  }

  #allowFinishing(isAllowed: boolean): void {
    const root = this.engine.getRoot();
    const button = root.querySelector<HTMLInputElement>(`#${FINISH_BUTTON}`);
    // screens may disable their button in the other way, so that a tap on it can say what is missing
    if (button) Object.assign(button, { disabled: !isAllowed, ariaDisabled: null });
    const { changeStyleSignature: change } = this.engine.getOptions();
    change?.handler.call(change.context, isAllowed ? "remove" : "add", FINISH_BUTTON, root);
  }
}

/** Whether the template's own rules hide an element. The page around it doesn't count: it is hidden until it is filled. */
function isHidden(element: Element): boolean {
  const { parentElement: parent, id } = element;
  if (id === Constants.DOCUMENT_PAGE || !parent) return false;
  return getComputedStyle(element).display === "none" || isHidden(parent);
}

KLOR.Package("com.tarvonel.client.dpxopdocdelivery.engine").Class("PendingSignatures", PendingSignatures);
