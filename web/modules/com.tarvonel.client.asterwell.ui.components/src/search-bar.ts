import { translate } from "#modules/com.tarvonel.client.asterwell.utils/src/translation";
import {
  Button,
  type ButtonOptions,
  type Component,
  Container,
  type ContainerOptions,
  type Grid,
  TextField,
} from "#toolkit/toolkit";
import { hasKeyboard, hasScanner } from "./device.ts";

export interface SearchBarOptions extends ContainerOptions {
  /** Gets what was typed. */
  search?(text: string): void;
  /** Shows what was found. */
  found?: Grid;
  /** Whether codes can be read into the text. */
  isScannable?: boolean;
  /** What else can be done here. */
  buttons?: ButtonOptions[];
}

/** What to look for, above what is found. The Enter key and the button "Go" search. */
export class SearchBar extends Container<SearchBarOptions> {
  static override readonly options: SearchBarOptions & Record<string, unknown> = {
    cls: "dpx-search-bar",
    layout: { type: "hbox", align: "center" },
  };

  readonly field = searchField(() => this.#search(), this.settings.isScannable && hasScanner());

  protected override initialize(): void {
    super.initialize();
    const { found } = this.settings;
    if (found) leadDown(this.field, found);
    const go = Button.create({ text: translate("GRLENS001_TAG139"), handler: () => this.#search() });
    this.add([this.field, go, ...(this.settings.buttons ?? []).map((button) => Button.create(button))]);
  }

  #search(): void {
    this.settings.search?.(textOf(this.field));
  }
}

/** A field that searches by the Enter key. */
export function searchField(search: () => void, enableBarcode = false): TextField {
  const name = translate("GRLENS001_TAG053");
  const field = TextField.create({
    inputType: "search",
    placeHolder: name,
    ariaLabel: name,
    flex: 1,
    autoCapitalize: false,
    enableBarcode,
  });
  field.input.autofocus = hasKeyboard();
  const searchByKey = ({ key, repeat, isComposing }: KeyboardEvent) => {
    // the key that opened the screen may still be held, and some languages are written with it
    if (key !== "Enter" || repeat || isComposing) return;
    if (!hasKeyboard()) field.blur(); // what was found lies below the one on the screen
    search();
  };
  field.input.addEventListener("keydown", searchByKey, { signal: field.lifetime });
  return field;
}

/** The keyboard begins in the text when its screen appears, and an arrow leads it down to what was found. */
export function leadKeyboard(screen: Component, text: TextField, found: Grid): void {
  screen.on("show", () => {
    if (!hasKeyboard()) return;
    text.focus();
    text.input.select(); // what is typed takes the place of an earlier search
  });
  leadDown(text, found);
}

function leadDown(text: TextField, found: Grid): void {
  text.input.addEventListener("keydown", ({ key }) => key === "ArrowDown" && found.focusRow(0));
}

/** The text without the blank that keyboards add to the words they suggest. */
export function textOf(field: TextField): string {
  return String(field.getValue() ?? "").trim();
}
