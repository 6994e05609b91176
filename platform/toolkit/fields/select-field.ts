import { Panel, type PanelOptions } from "../controls/panel.ts";
import type { Accessors, Defaults } from "../core/configurable.ts";
import { isWriting, TypeAhead } from "../core/type-ahead.ts";
import { Model, type Row } from "../data/model.ts";
import { Store, type StoreSettings, storeOf } from "../data/store.ts";
import { List } from "../views/list.ts";
import { PickerField } from "./picker-field.ts";
import type { TextFieldOptions } from "./text-field.ts";

export interface SelectFieldOptions extends TextFieldOptions {
  store?: Store;
  /** Plain records, instead of a store. */
  options?: (Model | Row)[];
  valueField?: string;
  displayField?: string;
  /** Takes the first record when there is no other choice. */
  autoSelect?: boolean;
  /** Settings of the list that opens. */
  defaultTabletPickerConfig?: PanelOptions;
}

/** One of the records of a store, chosen from a list beside the field. The value is the record's `valueField`. */
export interface SelectField<Options extends SelectFieldOptions = SelectFieldOptions>
  extends Accessors<Omit<SelectFieldOptions, keyof TextFieldOptions>> {
  readonly __settings: Options;
}
export class SelectField<Options extends SelectFieldOptions = SelectFieldOptions> extends PickerField<Options> {
  static override readonly options: Defaults<SelectField> = {
    ...PickerField.options,
    valueField: "value",
    displayField: "text",
    autoSelect: true,
    defaultTabletPickerConfig: undefined,
    options: undefined,
    store: undefined,
  };

  #overlay?: Panel;
  #list?: List;
  readonly #typeAhead = new TypeAhead();

  override initialize(): void {
    super.initialize();
    this.element.classList.add("x-select");
    this.__input.ariaHasPopup = "listbox";
    this.__input.addEventListener("keydown", (event) => this.#openByLetter(event), { signal: this.__lifetime });
    this.#chooseFirst();
  }

  protected updateOptions(options: (Model | Row)[]): void {
    this.setStore(Store.create({ data: options }));
  }

  protected applyStore(store?: Store | StoreSettings): Store | undefined {
    return storeOf(store);
  }

  protected updateStore(store: Store, old?: Store): void {
    old?.un("refresh", this.#handleStoreChange, this);
    store?.on("refresh", this.#handleStoreChange, this);
    this.#list?.setStore(store);
    if (store) this.onStoreDataChanged(store);
  }

  #handleStoreChange(store: Store): void {
    this.onStoreDataChanged(store);
  }

  /** Shows the value again, since the new records may have another text for it. */
  onStoreDataChanged(_store: Store): void {
    this.__showValue(this.getValue());
    this.updateReadOnlyValue();
    this.#chooseFirst();
  }

  #chooseFirst(): void {
    const value = this.getValue();
    const isEmpty = value === undefined || value === null || value === "";
    const first = this.getStore()?.getAt(0);
    if (this.__isReady && isEmpty && first && this.getAutoSelect()) this.setValue(first);
  }

  getRecord(): Model | null {
    return this.__findRecord(this.getValue()) ?? null;
  }

  protected __findRecord(value: unknown): Model | undefined {
    const position = this.getStore()?.findBy((record) => record.get(this.getValueField()!) === value) ?? -1;
    return position >= 0 ? this.getStore()?.getAt(position) : undefined;
  }

  /** Takes a record or its value. A value that isn't in the store is kept: records hold choices that are no longer offered. */
  protected applyValue(value: unknown): unknown {
    return value instanceof Model ? value.get(this.getValueField()!) : value;
  }

  protected override __showValue(value: unknown): void {
    super.__showValue(this.__textOf(value));
  }

  protected __textOf(value: unknown): unknown {
    const record = this.__findRecord(value);
    const hasRecords = (this.getStore()?.getCount() ?? 0) > 0;
    return record ? record.get(this.getDisplayField()!) : hasRecords ? value : "";
  }

  override getReadOnlyValue(value: unknown): unknown {
    return this.__textOf(value);
  }

  /** The list beside the field, made when it is first opened. */
  getTabletPicker(): Panel {
    if (!this.#overlay) {
      this.#list = this.__createList();
      this.#overlay = this.__createOverlay(this.#list);
      this.#overlay.on("show", () => this.__showAsOpen(true), undefined, { own: true });
      this.#overlay.on("hide", () => this.__showAsOpen(false), undefined, { own: true });
    }
    return this.#overlay;
  }

  protected __createList(): List {
    const display = this.getDisplayField()!;
    const list = List.create({
      store: this.getStore(),
      itemTpl: ({ [display]: text }) => String(text ?? ""),
      ariaLabel: this.getLabel() || this.getAriaLabel(),
      itemHeight: null,
      onItemDisclosure: false,
      flex: 1,
    });
    list.on("itemtap", (_list, _index, _element, record) => this.onListTap(record as Model), undefined, { own: true });
    const listening = { signal: this.__lifetime, capture: true }; // comes first: otherwise, a typed blank chooses the row
    list.element.addEventListener("keydown", (event) => this.#chooseByKey(event), listening);
    return list;
  }

  #openByLetter(event: KeyboardEvent): void {
    if (!isWriting(event) || event.key === " ") return;
    this.onFocus(event);
    if (this.#overlay && !this.#overlay.isHidden()) this.#findByLetter(event);
  }

  /** Finds choices by their first letters. The tab key chooses the focused row, and then leads to the next field. */
  #chooseByKey(event: KeyboardEvent): void {
    const row = event.target as HTMLElement;
    if (isWriting(event) && this.#findByLetter(event)) {
      event.preventDefault();
      event.stopPropagation();
    }
    if (event.key === "Tab" && this.#list!.getMode() === "SINGLE" && row.matches(".x-row")) row.click();
  }

  #findByLetter(event: KeyboardEvent): boolean {
    const choices = this.getStore()!.getRange();
    const texts = choices.map((record) => String(record.get(this.getDisplayField()!) ?? ""));
    const current = Number((document.activeElement as HTMLElement).dataset["index"] ?? -1);
    const found = this.#typeAhead.find(event, texts, current);
    if (found !== undefined) this.#list!.focusRow(found);
    return found !== undefined;
  }

  protected __createOverlay(list: List): Panel {
    return Panel.create({
      left: 0,
      top: 0,
      modal: true,
      hideOnMaskTap: true,
      layout: "fit",
      cls: "x-select-overlay",
      items: [list],
      ...this.getDefaultTabletPickerConfig(),
    });
  }

  protected get __list(): List | undefined {
    return this.#list;
  }

  onListTap(record: Model): void {
    this.setValue(record);
    this.#overlay?.hide();
  }

  override showPicker(): void {
    if (this.getReadOnly() || !this.getStore()?.getCount()) return;
    const overlay = this.getTabletPicker();
    this.__markChoice();
    overlay.element.style.setProperty("--rows", String(this.#list!.getStore()!.getCount())); // makes the list fit its rows
    overlay.showBy(this.inputElement, "tl-bl?");
    const record = this.getRecord();
    this.#list?.focusRow(record ? this.getStore()!.indexOf(record) : 0);
  }

  protected __markChoice(): void {
    const record = this.getRecord();
    if (record) this.#list?.select(record, false, true);
    else this.#list?.deselectAll(true);
  }

  override destroy(): void {
    this.getStore()?.un("refresh", this.#handleStoreChange, this);
    this.#overlay?.destroy();
    super.destroy();
  }
}
