import type { Sql } from "#lib/utils/sql";
import type { View } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { forgetOpenWork, noteOpenWork, tellOfClosed } from "./closed-pages.ts";
import type { SavingView } from "./saving-view.ts";

type Values = Record<string, unknown>;

/** Unsaved work by engine, which a page shares with the views over it. */
const works = new WeakMap<object, UnsavedWork>();

/** A page's unsaved input. It is stored as a draft when typing pauses, and restored when the page is opened again. */
export class UnsavedWork {
  /** The page's title, while there is unsaved work. */
  #title?: string;
  /** Values being typed in a view over the page, by field. The page gets them when that view closes. */
  #elsewhere?: Values;

  constructor(private readonly page: SavingView) {}

  /** Empty if the page can close without a message to the technician. */
  get title(): string {
    return this.#title ?? "";
  }

  /** Starts listening to the page. */
  follow(): void {
    const { deliveryEngine, element, __lifetime: signal } = this.page;
    works.set(deliveryEngine, this);
    element.addEventListener("input", () => this.note(), { signal });
    // lists and dialogs return the focus when something has been chosen in them
    for (const event of ["change", "focusin"]) element.addEventListener(event, () => this.check(), { signal });
    this.page.on("klor-unmasked", () => this.check());
  }

  /** Checks whether there is unsaved work now: something may have been changed, or changed back. */
  check(): void {
    if (this.page.dataModel?.hasUnsavedInput()) this.note();
    else this.forget();
  }

  note(elsewhere?: Values): void {
    const { isDestroyed, dataModel, pageModel } = this.page;
    if (isDestroyed || !dataModel || pageModel.isDisplayOnly) return;
    this.#title ??= this.page.__titleOfWork;
    if (this.#title) noteOpenWork(this);
    this.#elsewhere = elsewhere;
    this.page.__draft.write(() => this.#take());
  }

  #take(): object | undefined {
    const { isDestroyed, __isSaving: isSaving, dataModel, deliveryEngine, __draft: draft } = this.page;
    if (isDestroyed || isSaving || !dataModel) return undefined;
    deliveryEngine.saveToModel(false);
    const input = this.page.__takeInput(this.#elsewhere);
    if (!input) draft.forget();
    return input;
  }

  get forgetting(): Sql {
    return this.page.__draft.forgetting;
  }

  /** For a page whose work was saved or discarded. */
  forget(): void {
    if (this.#title === undefined) return;
    this.#end();
    this.page.__draft.forget();
  }

  /** For a page that is about to close. Returns whether there was something to store. */
  writeAtOnce(): boolean {
    const input = this.#title === undefined ? undefined : this.#take();
    if (input) this.page.__draft.writeAtOnce(input);
    return input !== undefined;
  }

  /** For a page that has closed. Tells the technician if they weren't asked first, as when a sync replaces the data. */
  close(): void {
    const { title } = this;
    this.#end();
    if (title) tellOfClosed([title]);
  }

  #end(): void {
    this.#title = undefined;
    forgetOpenWork(this);
  }
}

/** Counts input in a view over a page as unsaved work of that page, even before the page gets it. */
export function watchTyping(view: View, take?: () => Values): void {
  const note = () => noteInputOver(view, take?.());
  for (const event of ["input", "change"]) {
    view.element.addEventListener(event, note, { signal: view.__lifetime });
  }
}

export function noteInputOver(view: View, elsewhere?: Values): void {
  works.get(view.deliveryEngine!)?.note(elsewhere);
}
