/*
 * Searches while the user types and lists the results below the input. Focus and typing start a
 * delayed search, whose rows go into the store of the list; leaving the field or choosing a row
 * starts a delayed collapse to height 0. The two timers exclude each other, since starting either
 * one first clears both. A flag records whether the text came from a chosen row, which decides
 * whether the value is the key or the text.
 */
import { KLORList } from "#toolkit/shared/data/lists";
import { KLORTextField } from "#toolkit/shared/form/text-fields";
import {
  type Accessors,
  type Defaults,
  define,
  type List,
  type Model,
  type Row,
  type TextFieldOptions,
} from "#toolkit/toolkit";

declare module "#lib/utils" {
  interface Classes {
    "klor.field.autocompletefield": typeof KLORAutocompleteField;
  }
}

/**
 * Gets the typed text and hands the rows it found to `show`, now or later; they replace the rows
 * listed before.
 */
type Search = (text: string, show: (found: Row[]) => void) => void;

export interface AutocompleteOptions extends TextFieldOptions {
  keyField?: string;
  labelField?: string;
  resultsHeight?: number;
  searchFunc?: Search;
  searchFuncContext?: unknown;
}

/** Milliseconds. A search starts when typing has paused for this long. */
const SEARCH = 300;
/** Milliseconds. The results stay this long after the input has lost the focus, so that they can be tapped. */
const COLLAPSE = 500;

/**
 * A text field that offers the results of a search for the typed text. Choosing one fires "selected" with its key and its text.
 */
export interface KLORAutocompleteField
  extends Accessors<Required<Pick<AutocompleteOptions, "keyField" | "labelField" | "resultsHeight">>>,
    Accessors<Pick<AutocompleteOptions, "searchFunc" | "searchFuncContext">> {}
export class KLORAutocompleteField extends KLORTextField<AutocompleteOptions> {
  static override readonly options: Defaults<KLORAutocompleteField> = {
    ...KLORTextField.options,
    enableBarcode: false,
    keyField: "Id",
    labelField: "name",
    resultsHeight: 300,
    searchFunc: undefined,
    searchFuncContext: undefined,
  };

  #results!: List;
  #key: unknown;
  /**
   * True from the choice of a result until the next keyup in the input. Meanwhile the key is the
   * value and focus starts no search.
   */
  #isSelected = false;
  #search?: ReturnType<typeof setTimeout>;
  #collapse?: ReturnType<typeof setTimeout>;

  override initialize(): void {
    super.initialize();
    this.#results = KLORList.create({
      data: [],
      // A row without a label is shown as an empty line, not as "undefined".
      itemTpl: (row) => String(row[this.getLabelField()] ?? ""),
      onItemDisclosure: false,
      ariaLabel: this.getLabel(),
      cls: "klor-autocomplete-results",
      height: 0,
      flex: undefined,
    });
    this.__bodyElement.append(this.#results.element);
    this.#results.on("itemtap", (_list, _index, _row, record: Model) => this.#pick(record));
    const { __input: input, __lifetime: signal } = this;
    input.addEventListener("focus", () => this.#searchSoon(), { signal });
    input.addEventListener("keyup", () => this.#startAnew(), { signal });
    input.addEventListener("blur", () => this.#collapseSoon(), { signal });
    // Touching the results takes the focus from the input, which starts the collapse. Releasing
    // over them cancels it, so the list stays open after scrolling.
    this.#results.element.addEventListener("pointerup", () => clearTimeout(this.#collapse), { signal });
  }

  #startAnew(): void {
    this.#isSelected = false;
    this.#searchSoon();
  }

  #searchSoon(): void {
    clearTimeout(this.#search);
    clearTimeout(this.#collapse);
    const [searchFunc, searchFuncContext] = [this.getSearchFunc(), this.getSearchFuncContext()];
    // Both are needed, even if the function makes no use of its context. The timers are already
    // cleared here, so no earlier search is left waiting.
    if (!searchFunc || !searchFuncContext) {
      console.warn("No search func/context");
      return;
    }
    if (this.#isSelected || this.__input.value === "") {
      this.#results.getStore()!.removeAll();
      return;
    }
    // The text is read when the timer fires, so the search gets what stands in the input then. The
    // list opens at once, before the results arrive, and is 200 high if `resultsHeight` is 0 or
    // unset.
    this.#search = setTimeout(() => {
      searchFunc.call(searchFuncContext, this.__input.value, (found) => this.#results.getStore()!.setData(found));
      this.#results.setHeight(this.getResultsHeight() || 200);
    }, SEARCH);
  }

  #collapseSoon(): void {
    clearTimeout(this.#search);
    clearTimeout(this.#collapse);
    this.#collapse = setTimeout(() => this.#results.isDestroyed || this.#results.setHeight(0), COLLAPSE);
  }

  /**
   * Sets text and key, then marks them as chosen, so that `getValue` returns the key. The rows
   * stay in the store until a later search or an emptied search replaces them; only the height
   * goes to 0.
   */
  #pick(record: Model): void {
    this.setValue(record.get(this.getLabelField()), record.get(this.getKeyField()));
    this.#isSelected = true;
    this.#collapseSoon();
  }

  /**
   * Fires "selected" on every call, not only after a tap on a result. Without a second argument
   * the stored key becomes undefined. With the default fields the event carries { Id: key, name:
   * shownText }.
   */
  override setValue(shownText: unknown, key?: unknown): void {
    super.setValue(shownText);
    this.#key = key;
    this.fire("selected", { [this.getKeyField()]: key, [this.getLabelField()]: shownText });
  }

  /** Returns the key of the chosen result, or the typed text if none was chosen. */
  override getValue(getShownValue = false): unknown {
    return this.#isSelected && !getShownValue ? this.#key : this.__input.value;
  }

  /**
   * The timers go first, because their callbacks use the list that is destroyed next.
   */
  override destroy(): void {
    clearTimeout(this.#search);
    clearTimeout(this.#collapse);
    this.#results.destroy();
    super.destroy();
  }
}

define(
  "com.tarvonel.client.ui.components.modern.controls.form.KLORAutocompleteField",
  "klor.field.autocompletefield",
  KLORAutocompleteField,
);
