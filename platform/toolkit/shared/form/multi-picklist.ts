/*
 * Lets several records be ticked in a list, and keeps their codes as the value. While the list is
 * open, ticks live only in the list: `__markChoice` sets them from the value, and the done button
 * hands the selected records to `setValue`. `applyValue` then reduces records to codes, and
 * `__textOf` turns codes back into labels. In "SINGLE" mode there is no toolbar, and a tap is left
 * to the base class.
 */
import { translateWords } from "#toolkit/core/texts";
import {
  type Accessors,
  type Button,
  type ButtonOptions,
  buttonOf,
  type Defaults,
  type List,
  Model,
  type Panel,
  type SelectFieldOptions,
  Store,
  Toolbar,
  texts,
} from "#toolkit/toolkit";
import { shareWidget } from "../vocabulary.ts";
import { KLORSelect } from "./picklist.ts";

declare module "#lib/utils" {
  interface Classes {
    "klor.field.multipicklist": typeof KLORMultiPicklistField;
  }
}

type ButtonSetting = boolean | string | ButtonOptions;

export interface MultiPicklistOptions extends SelectFieldOptions {
  /** Separates the codes in a text, and the labels on the screen. */
  delimiter?: string;
  /** "SINGLE" takes one record and closes. */
  mode?: "MULTI" | "SINGLE";
  doneButton?: ButtonSetting;
  clearButton?: ButtonSetting;
  emptyValue?: unknown;
}

/** Several choices out of a list. The value is the list of their codes. */
export interface KLORMultiPicklistField<Options extends MultiPicklistOptions = MultiPicklistOptions>
  extends Accessors<Required<Pick<MultiPicklistOptions, "delimiter" | "mode">>> {
  readonly __settings: Options;
}
/**
 * The interface of the same name merges with this class and declares the types of `getDelimiter`
 * and `getMode`, which the class body doesn't define.
 */
export class KLORMultiPicklistField<
  Options extends MultiPicklistOptions = MultiPicklistOptions,
> extends KLORSelect<Options> {
  static override readonly options: Defaults<KLORMultiPicklistField> = {
    ...KLORSelect.options,
    valueField: "value",
    displayField: "label",
    cls: "klor-picklist-field",
    autoSelect: false,
    emptyValue: "",
    delimiter: ";",
    mode: "MULTI",
  };

  protected override applyValue(value: unknown): unknown {
    return this.getValueFromRecords(value);
  }

  /** Returns the codes of the records in a value, each one once and sorted. A list of codes is returned as it is. */
  getValueFromRecords(value: unknown): unknown {
    // Null stays null, so the clear button leaves null as the value, while done without a tick
    // leaves an empty list.
    if (!value) return value;
    const elements = this.#elementsOf(value);
    const codes = elements.flatMap((each) => (each instanceof Model ? [each.get(this.getValueField()!)] : []));
    // Records with the codes B, A and B give A and B. The sort compares as text, so 10 comes
    // before 9. As soon as one record is found, elements that aren't records are dropped.
    return codes.length > 0 ? [...new Set(codes)].sort() : elements;
  }

  /**
   * Brings each form of a value to a list: "A;B" gives two codes, null and "" give none, and a
   * single number gives a list of one. An array is returned itself, not copied, so callers mustn't
   * change it. With an empty delimiter, a text stays whole.
   */
  #elementsOf(value: unknown): unknown[] {
    if (!value || Array.isArray(value)) return (value as unknown[]) || [];
    return typeof value === "string" && this.getDelimiter() ? value.split(this.getDelimiter()) : [value];
  }

  /** Finds the records whose field `source` is in the value, and returns their values of `target`. */
  convertValue(value: unknown, source: string, target: string): unknown[] {
    return this.#elementsOf(value).flatMap((each) => {
      // Compared as text, so that the number 5 finds the code "5". Values without a record are
      // left out of the result.
      const position = this.getStore()?.findBy((record) => String(record.get(source)) === String(each)) ?? -1;
      return position >= 0 ? [this.getStore()!.getAt(position)!.get(target)] : [];
    });
  }

  /**
   * The records come in the order of the codes, not of the store, and codes without a record are
   * skipped.
   */
  getRecordsFromValue(codes?: unknown): Model[] {
    const wanted = this.#elementsOf(codes).map(String);
    const records = this.getStore()?.getRange() ?? [];
    return wanted.flatMap((code) => records.find((record) => String(record.get(this.getValueField()!)) === code) ?? []);
  }

  protected override __textOf(value: unknown): string {
    return this.convertValue(value, this.getValueField()!, this.getDisplayField()!).join(this.getDelimiter());
  }

  /**
   * The ticks in the list, which may differ from the value until done is tapped. Empty before
   * there is a list.
   */
  getSelection(): Model[] {
    return this.__list?.getSelections() ?? [];
  }

  protected override __createList(): List {
    const list = super.__createList();
    list.setMode(this.getMode() === "SINGLE" ? "SINGLE" : "SIMPLE");
    return list;
  }

  protected override __createOverlay(list: List): Panel {
    const overlay = super.__createOverlay(list);
    overlay.addCls("klor-multipicklist-overlay");
    if (this.getMode() === "SINGLE") return overlay;
    const { clearButton = false, doneButton = true } = this.__settings;
    // Either button may be undefined, and is then filtered out below. Unless set otherwise, only
    // the done button is asked for.
    const items = [this.applyClearButton(clearButton), this.applyDoneButton(doneButton)];
    overlay.add(Toolbar.create({ docked: "bottom", items: items.filter((button) => button !== undefined) }));
    return overlay;
  }

  applyDoneButton(setting: ButtonSetting): Button | undefined {
    const button = buttonOf(setting, translateWords(texts.apply), () => this.onDoneButtonTap());
    button?.addCls("klor-multipick-apply-button x-main-button");
    return button;
  }

  applyClearButton(setting: ButtonSetting): Button | undefined {
    const button = buttonOf(setting, translateWords(texts.clear), () => this.onClearButtonTap());
    button?.addCls("klor-multipick-clear-button");
    return button;
  }

  onDoneButtonTap(): void {
    this.setValue(this.getSelection());
    this.getTabletPicker().hide();
  }

  onClearButtonTap(): void {
    // The ticks and the value are kept apart, so both are cleared.
    this.__list?.deselectAll(true);
    this.setValue(null);
    this.getTabletPicker().hide();
  }

  override onListTap(record: Model): void {
    // With several choices, a tap ends here and changes no value; that waits for the done button.
    if (this.getMode() === "SINGLE") super.onListTap(record);
  }

  /**
   * Adds rows for values that the field holds but the list no longer offers. Without a row, they would be lost with the next
   * choice.
   */
  protected override __markChoice(): void {
    const list = this.__list!;
    const offered = this.getStore()!;
    const codes = this.#elementsOf(this.getValue()).map(String);
    const gone = codes.filter((code) => this.getRecordsFromValue([code]).length === 0);
    // The offered store is also set when nothing is missing, since the list may still hold an
    // extended one from an earlier value. The field's own store isn't extended.
    list.setStore(gone.length > 0 ? this.#withRowsFor(gone, offered) : offered);
    const isHeld = (record: Model) => codes.includes(String(record.get(this.getValueField()!)));
    // Takes the records from the list's store as just set, because the added rows exist only
    // there.
    list.select(list.getStore()!.getRange().filter(isHeld), false, true);
  }

  /**
   * A missing code serves as its own label: if X is held but only A is offered, the rows are A and
   * X. The data is copied, so that the new store doesn't share objects with the offered one.
   */
  #withRowsFor(codes: string[], offered: Store): Store {
    const rows = codes.map((code) => ({ [this.getValueField()!]: code, [this.getDisplayField()!]: code }));
    return Store.create({ data: [...offered.getRange().map(({ data }) => ({ ...data })), ...rows] });
  }
}

shareWidget("controls.form.KLORMultiPicklistField", "klor.field.multipicklist", KLORMultiPicklistField);
