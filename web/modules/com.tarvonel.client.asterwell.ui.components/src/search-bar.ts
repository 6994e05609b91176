import { translate } from "#modules/com.tarvonel.client.asterwell.utils/src/translation";
import {
  Button,
  type ButtonOptions,
  type Component,
  Container,
  type ContainerOptions,
  type Defaults,
  type Grid,
  TextField,
} from "#toolkit/toolkit";
import { hasKeyboard, hasScanner } from "./device.ts";

export interface SearchBarOptions extends ContainerOptions {
  /** Called with the text to search for. */
  search?(text: string): void;
  /** The grid that shows the results. */
  found?: Grid;
  /** Whether the text can be scanned from a code. */
  isScannable?: boolean;
  /** Further buttons in the bar. */
  buttons?: ButtonOptions[];
}

/** A search field above a list of results. The Enter key and the button "Go" start the search. */
export class SearchBar extends Container<SearchBarOptions> {
  static override readonly options: Defaults<SearchBar> = {
    ...Container.options,
    cls: "dpx-search-bar",
    layout: { type: "hbox", align: "center" },
  };

  readonly field = searchField(() => this.#search(), this.__settings.isScannable && hasScanner());

  override initialize(): void {
    super.initialize();
    const { found } = this.__settings;
    if (found) leadDown(this.field, found);
    const go = Button.create({ text: translate("GRLENS001_TAG139"), handler: () => this.#search() });
    this.add([this.field, go, ...(this.__settings.buttons ?? []).map((button) => Button.create(button))]);
  }

  #search(): void {
    this.__settings.search?.(textOf(this.field));
  }
}

/** A field that starts the search on Enter. */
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
  field.__input.autofocus = hasKeyboard();
  const searchByKey = ({ key, repeat, isComposing }: KeyboardEvent) => {
    // ignores Enter if it is still held from opening the screen, or confirms a word in an input method
    if (key !== "Enter" || repeat || isComposing) return;
    if (!hasKeyboard()) field.blur(); // the on-screen keyboard would cover the results
    search();
  };
  field.__input.addEventListener("keydown", searchByKey, { signal: field.__lifetime });
  return field;
}

/** When the screen appears, the text field gets the focus. The down arrow moves it to the results. */
export function leadKeyboard(screen: Component, text: TextField, found: Grid): void {
  screen.on("show", () => {
    if (!hasKeyboard()) return;
    text.focus();
    text.__input.select(); // so that typing replaces an earlier search
  });
  leadDown(text, found);
}

function leadDown(text: TextField, found: Grid): void {
  text.__input.addEventListener("keydown", ({ key }) => key === "ArrowDown" && found.focusRow(0));
}

/** The text without the blank that on-screen keyboards add to suggested words. */
export function textOf(field: TextField): string {
  return String(field.getValue() ?? "").trim();
}
