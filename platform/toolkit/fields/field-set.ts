/*
 * Frames a container's items as a group, with a title before the inner element and instructions
 * after it. Both elements exist from the start and stay hidden until their text is set. Items pass
 * through `doAdd` on their way to the container.
 */
import type { Component } from "../core/component.ts";
import type { Accessors, Defaults } from "../core/configurable.ts";
import { Container, type ContainerOptions } from "../core/container.ts";

export interface FieldSetOptions extends ContainerOptions {
  title?: string;
  instructions?: string;
}

/** Fields that belong together, in one frame. */
export interface FieldSet<Options extends FieldSetOptions = FieldSetOptions>
  extends Accessors<Omit<FieldSetOptions, keyof ContainerOptions>> {
  readonly __settings: Options;
}
export class FieldSet<Options extends FieldSetOptions = FieldSetOptions> extends Container<Options> {
  static override readonly options: Defaults<FieldSet> = {
    ...Container.options,
    title: undefined,
    instructions: undefined,
  };

  readonly #legend = Object.assign(document.createElement("div"), { className: "x-legend", hidden: true });
  readonly #hint = Object.assign(document.createElement("div"), { className: "x-hint", hidden: true });

  protected override __construct(): void {
    this.element.classList.add("x-field-set");
    this.element.role = "group";
    super.__construct();
    // Siblings can only be inserted once the inner element has a parent, so this follows the base
    // construction.
    this.innerElement.before(this.#legend);
    this.innerElement.after(this.#hint);
  }

  protected updateTitle(title: string): void {
    this.#legend.textContent = title ?? "";
    // An empty or missing title hides the legend and also empties the group's label for screen
    // readers.
    this.#legend.hidden = !title;
    this.element.ariaLabel = title ?? "";
  }

  protected updateInstructions(text: string): void {
    this.#hint.textContent = text ?? "";
    this.#hint.hidden = !text;
  }

  /** Adds an item to the set. Derived classes prepare it here. */
  doAdd(item: Component, index: number): void {
    // Calls the base method directly: `this.__place` would lead back here without end.
    super.__place(item, index);
  }

  protected override __place(item: Component, index: number): void {
    this.doAdd(item, index);
  }
}
