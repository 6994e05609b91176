import type { View } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { forgetOpenWork, noteOpenWork, tellOfClosed } from "./closed-pages.ts";
import type { SavingView } from "./saving-view.ts";

type Values = Record<string, unknown>;

/** By engine, which a page shares with the views over it. */
const works = new WeakMap<object, UnsavedWork>();

/**
 * What was typed on a page and isn't saved yet. It is written down when typing pauses, and is there again when the page is
 * opened the next time.
 */
export class UnsavedWork {
  /** What the page is called, as long as there is something to lose. */
  #title?: string;
  /** What stands in a view over the page, by field: the page gets it when that view closes. */
  #elsewhere?: Values;

  constructor(private readonly page: SavingView) {}

  /** Empty if the page can close without a word to the technician. */
  get title(): string {
    return this.#title ?? "";
  }

  /** Listens to the page from now on. */
  follow(): void {
    const { deliveryEngine, element, lifetime: signal } = this.page;
    works.set(deliveryEngine, this);
    element.addEventListener("input", () => this.note(), { signal });
    // lists and dialogs give the keyboard back when something has been chosen there
    for (const event of ["change", "focusin"]) element.addEventListener(event, () => this.check(), { signal });
    this.page.on("klor-unmasked", () => this.check());
  }

  /** Looks whether there is unsaved work now: something may have been changed, or changed back. */
  check(): void {
    if (this.page.dataModel?.hasUnsavedInput()) this.note();
    else this.forget();
  }

  note(elsewhere?: Values): void {
    const { isDestroyed, dataModel, pageModel } = this.page;
    if (isDestroyed || !dataModel || pageModel.isDisplayOnly) return;
    this.#title ??= this.page.titleOfWork;
    if (this.#title) noteOpenWork(this);
    this.#elsewhere = elsewhere;
    this.page.draft.write(() => this.#take());
  }

  #take(): object | undefined {
    const { isDestroyed, isSaving, dataModel, deliveryEngine, draft } = this.page;
    if (isDestroyed || isSaving || !dataModel) return undefined;
    deliveryEngine.saveToModel(false);
    const input = this.page.takeInput(this.#elsewhere);
    if (!input) draft.forget();
    return input;
  }

  /** Everything has been saved, or given up. */
  forget(): void {
    if (this.#title === undefined) return;
    this.#end();
    this.page.draft.forget();
  }

  /** For a page that is about to close. Answers whether there was something to write down. */
  writeAtOnce(): boolean {
    const input = this.#title === undefined ? undefined : this.#take();
    if (input) this.page.draft.writeAtOnce(input);
    return input !== undefined;
  }

  /** The page has closed. If nobody was asked, as when a sync replaces its data, the technician is told. */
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

/** What is typed in a view over a page is work on that page, also before the page gets it. */
export function watchTyping(view: View, take?: () => Values): void {
  const note = () => noteInputOver(view, take?.());
  for (const event of ["input", "change"]) {
    view.element.addEventListener(event, note, { signal: view.lifetime });
  }
}

export function noteInputOver(view: View, elsewhere?: Values): void {
  works.get(view.deliveryEngine!)?.note(elsewhere);
}
