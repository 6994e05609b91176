import type { Component } from "../core/component.ts";
import type { Accessors } from "../core/configurable.ts";
import { Container, type ContainerOptions } from "../core/container.ts";
import { Button } from "./button.ts";

export interface ButtonSetOptions extends ContainerOptions {
  /** Lets each button be pressed by itself; else pressing one releases the others. */
  allowMultiple?: boolean;
  /** Positions of the buttons that are pressed. */
  pressedIndices?: number[];
}

/** Buttons that stay pressed. Fires "selected" and "deselected" (button, all pressed buttons). */
export interface ButtonSet extends Accessors<Pick<ButtonSetOptions, "allowMultiple">> {}
export class ButtonSet extends Container<ButtonSetOptions> {
  static override readonly options: ButtonSetOptions & Record<string, unknown> = {
    layout: "hbox",
    defaultType: "klor.button",
    allowMultiple: false,
    cls: "x-button-set",
  };

  #pressed: Component[] = [];

  protected override initialize(): void {
    super.initialize();
    this.element.setAttribute("role", "group");
    if (this.settings.pressedIndices) this.setPressedIndices(this.settings.pressedIndices);
  }

  protected override takeMember(name: string, value: unknown): void {
    if (name !== "pressedIndices") super.takeMember(name, value);
  }

  protected override place(item: Component, index: number): void {
    super.place(item, index);
    if (!(item instanceof Button)) return;
    item.element.setAttribute("aria-pressed", "false");
    item.on("tap", this.#toggle, this, { own: true });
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
    const old = this.#pressed;
    this.#pressed = this.getInnerItems().filter((item) => buttons.includes(item));
    for (const button of this.getInnerItems()) {
      const isPressed = this.#pressed.includes(button);
      if (isPressed === old.includes(button)) continue;
      button.element.setAttribute("aria-pressed", String(isPressed));
      this.fire(isPressed ? "selected" : "deselected", button, this.getPressedButtons());
    }
  }

  getPressedIndices(): number[] {
    return this.#pressed.map((button) => this.indexOf(button));
  }

  setPressedIndices(indices: number[]): void {
    this.setPressedButtons(indices.flatMap((index) => this.getAt(index) ?? []));
  }
}
