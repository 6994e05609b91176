import type { Component } from "../core/component.ts";
import type { Accessors, Defaults } from "../core/configurable.ts";
import { Container, type ContainerOptions } from "../core/container.ts";
import { Button } from "./button.ts";

export interface ButtonSetOptions extends ContainerOptions {
  /** Lets several buttons stay pressed; otherwise, pressing one releases the others. */
  allowMultiple?: boolean;
  /** Positions of the buttons that are pressed. */
  pressedIndices?: number[];
}

/** The members of its buttons that a set reads. */
type Choice = Component & { pressed?: boolean; value?: unknown };

/** Buttons that stay pressed. Fires "selected" and "deselected" (button, all pressed buttons). */
export interface ButtonSet extends Accessors<Pick<ButtonSetOptions, "allowMultiple">> {}
export class ButtonSet extends Container<ButtonSetOptions> {
  static override readonly options: Defaults<ButtonSet> = {
    ...Container.options,
    layout: "hbox",
    defaultType: "klor.button",
    allowMultiple: false,
    cls: "x-button-set",
  };

  #pressed: Component[] = [];

  override initialize(): void {
    super.initialize();
    this.element.setAttribute("role", "group");
    const { pressedIndices } = this.__settings;
    if (pressedIndices) this.#press(this.#buttonsAt(pressedIndices));
  }

  protected override __takeMember(name: string, value: unknown): void {
    if (name !== "pressedIndices") super.__takeMember(name, value);
  }

  protected override __place(item: Component, index: number): void {
    super.__place(item, index);
    if (!(item instanceof Button)) return;
    item.element.setAttribute("aria-pressed", "false");
    item.on("tap", this.#toggle, this, { own: true });
    if ((item as Choice).pressed) this.#press(this.getAllowMultiple() ? [...this.#pressed, item] : [item]);
  }

  #toggle(button: Component): void {
    const isPressed = this.#pressed.includes(button);
    if (this.getAllowMultiple()) {
      this.setPressedButtons(isPressed ? this.#pressed.filter((each) => each !== button) : [...this.#pressed, button]);
    } else if (!isPressed) this.setPressedButtons([button]);
  }

  getPressedButtons(): Component[] {
    return [...this.#pressed];
  }

  setPressedButtons(buttons: Component[]): void {
    for (const button of this.#press(buttons)) {
      this.fire(this.#pressed.includes(button) ? "selected" : "deselected", button, this.getPressedButtons());
    }
  }

  /** Shows which buttons are pressed, without events. Returns those that have changed. */
  #press(buttons: Component[]): Component[] {
    const old = this.#pressed;
    this.#pressed = this.getInnerItems().filter((item) => buttons.includes(item));
    const changed = this.getInnerItems().filter((item) => this.#pressed.includes(item) !== old.includes(item));
    for (const button of changed) button.element.setAttribute("aria-pressed", String(this.#pressed.includes(button)));
    return changed;
  }

  getPressedIndices(): number[] {
    return this.#pressed.map((button) => this.indexOf(button));
  }

  setPressedIndices(indices: number[] | null): void {
    this.setPressedButtons(this.#buttonsAt(indices ?? []));
  }

  #buttonsAt(indices: number[]): Component[] {
    return indices.flatMap((index) => this.getAt(index) ?? []);
  }

  /** Presses the buttons whose value is the given one, or one of the given list. */
  setValue(value: unknown): void {
    const values = [value].flat();
    this.setPressedButtons(this.getInnerItems().filter((item) => values.includes((item as Choice).value)));
  }
}
