import { type Accessors, Configurable, type Defaults, withBodyOf } from "../core/configurable.ts";
import type { Listeners } from "../core/observable.ts";
import { create, findClass } from "../core/registry.ts";
import { Model, type ModelField, type Row } from "./model.ts";

export interface Sorter {
  property: string;
  direction?: "ASC" | "DESC";
}

type Compare = (a: Model, b: Model) => number;
type RecordTest = (record: Model) => boolean;

/** Puts the records of a list into groups. */
export interface Grouper {
  /** The name of the record's group. */
  groupFn(record: Model): string;
  /** The field by which groups are sorted. */
  sortProperty: string;
}

export interface StoreOptions {
  storeId?: string;
  /** The class of the records, or its name. */
  model?: typeof Model | string;
  /** The fields alone, instead of a class. */
  fields?: (ModelField | string)[];
  data?: (Model | Row)[];
  sorters?: (Sorter | Compare)[];
  grouper?: Grouper;
  /** The field whose value names the group, instead of a grouper. */
  groupField?: string;
  listeners?: Listeners;
}

const stores = new Map<string, Store>();

/** Settings to create a store, of the type `type` or `xtype` if they name one. */
export type StoreSettings = StoreOptions & { type?: string; xtype?: string };

/** Creates the store if a widget was given only its settings. */
export function storeOf(given?: Store | StoreSettings): Store | undefined {
  if (!given || given instanceof Store) return given;
  const { type, xtype = type, ...settings } = given;
  return xtype ? create<Store>(xtype, settings) : Store.create(settings);
}

/** Finds the latest store with this id. */
export function findStore(storeId: string): Store | undefined {
  return stores.get(storeId);
}

/**
 * Records in their order, for the views that show them. Fires "refresh" (store) when the list has changed, and "update" (store,
 * record, names of fields) when one record has. "add" and "remove" (store, records) are fired after the views have drawn the
 * change.
 */
export interface Store extends Accessors<Omit<StoreOptions, "data">> {}
export class Store extends Configurable<StoreOptions> {
  static override readonly options: Defaults<Store> = {
    storeId: undefined,
    model: undefined,
    fields: undefined,
    sorters: undefined,
    grouper: undefined,
    groupField: undefined,
    data: undefined,
    listeners: undefined,
  };

  /** Whether the store has been given its records, even if there were none. */
  isLoaded = false;
  /** Rows become records only when somebody reads them, since a list shows only a few of thousands. */
  #all: (Model | Row)[] = [];
  /** The records that pass the filter, in order. Without a filter and an order, this is the same list as `#all`. */
  #shown: (Model | Row)[] = this.#all;
  #filter?: RecordTest;
  #ownModel?: typeof Model;

  constructor(settings: StoreOptions = {}) {
    super(withBodyOf(new.target, settings));
  }

  protected updateStoreId(storeId: string): void {
    stores.set(storeId, this);
  }

  protected updateData(data: (Model | Row)[]): void {
    this.setData(data);
  }

  /** The records shown now, in their order. */
  getData(): { items: Model[] } {
    return { items: this.getRange() };
  }

  setData(data: (Model | Row)[] | null): void {
    this.loadData(data);
  }

  loadData(given: (Model | Row)[] | null, append = false): void {
    const data = given ?? [];
    this.isLoaded = true;
    if (!append) this.#release(this.#all);
    this.#all = append ? [...this.#all, ...data] : [...data];
    for (const item of data) if (item instanceof Model) this.#follow(item);
    this.#refresh();
  }

  add(...records: (Model | Row | (Model | Row)[])[]): Model[] {
    return this.#insert(records.flat(), this.#all.length);
  }

  insert(index: number, records: Model | Row | (Model | Row)[]): Model[] {
    const before = this.#shown[index];
    return this.#insert([records].flat() as (Model | Row)[], before ? this.#all.indexOf(before) : this.#all.length);
  }

  #insert(data: (Model | Row)[], index: number): Model[] {
    const records = data.map((item) => (item instanceof Model ? this.#follow(item) : this.#recordOf(item)));
    this.#all = this.#all.toSpliced(index, 0, ...records);
    this.#refresh();
    if (records.length > 0) this.fire("add", this, records);
    return records;
  }

  remove(records: Model | Model[]): void {
    const removed: unknown[] = [records].flat().filter((record) => this.#all.includes(record));
    if (removed.length === 0) return;
    this.#release(removed);
    this.#all = this.#all.filter((record) => !removed.includes(record));
    this.#refresh();
    this.fire("remove", this, removed);
  }

  removeAt(index: number): void {
    const record = this.getAt(index);
    if (record) this.remove(record);
  }

  removeAll(): void {
    this.loadData([]);
  }

  getCount(): number {
    return this.#shown.length;
  }

  getAt(index: number): Model | undefined {
    const item = this.#shown[index];
    if (item === undefined || item instanceof Model) return item;
    const record = this.#recordOf(item);
    this.#shown[index] = record;
    return record;
  }

  getRange(start = 0, end = this.#shown.length): Model[] {
    const last = Math.min(end, this.#shown.length);
    return Array.from({ length: Math.max(last - start, 0) }, (_, index) => this.getAt(start + index)!);
  }

  indexOf(record: Model): number {
    return this.#shown.indexOf(record);
  }

  /** Calls back for each record until the callback returns false. */
  each(callback: (record: Model, index: number) => unknown): void {
    this.getRange().every((record, index) => callback(record, index) !== false);
  }

  getById(id: unknown): Model | undefined {
    const isMeant = (record: Model) => record.get("id") === id || record.get("Id") === id || record.internalId === id;
    return this.#records().find(isMeant);
  }

  /** The position of the first record whose text in the field begins with the value; see the flags for other matches. */
  find(field: string, value: unknown, start = 0, anyMatch = false, caseSensitive = false, exactMatch = false): number {
    return this.findBy(textTest(field, value, anyMatch, caseSensitive, exactMatch), start);
  }

  findBy(test: RecordTest, start = 0): number {
    return this.getRange().findIndex((record, index) => index >= start && test(record));
  }

  /** Shows only the records that pass a test, or whose text in a field begins with the value. */
  filter(by: string | RecordTest, value?: unknown): void {
    this.filterBy(typeof by === "string" ? textTest(by, value) : by);
  }

  filterBy(test: RecordTest): void {
    this.#filter = test;
    this.#refresh();
  }

  clearFilter(): void {
    this.#filter = undefined;
    this.#refresh();
  }

  /** Sorts the records, and keeps them sorted when others are added. */
  sort(sorters: string | Sorter | (Sorter | Compare)[], direction: Sorter["direction"] = "ASC"): void {
    this.setSorters(typeof sorters === "string" ? [{ property: sorters, direction }] : [sorters].flat());
  }

  isSorted(): boolean {
    return (this.getSorters() ?? []).length > 0;
  }

  protected updateSorters(): void {
    this.fire("beforesort", this, this.getSorters());
    this.#refresh();
  }

  protected updateGroupField(field: string): void {
    this.setGrouper({ groupFn: (record) => String(record.get(field) ?? ""), sortProperty: field });
    this.#refresh();
  }

  /** Makes every view draw the changed records again. */
  commitChanges(): void {
    for (const record of this.#all) {
      if (record instanceof Model && Object.keys(record.__modified).length > 0) record.commit();
    }
  }

  /** Lets go of all records and listeners. */
  destroy(): void {
    this.#release(this.#all);
    this.__forgetListeners();
    const storeId = this.getStoreId();
    if (storeId && stores.get(storeId) === this) stores.delete(storeId);
  }

  /** All records in the order in which they were added, also those that the filter hides. */
  getAll(): Model[] {
    return [...this.#records()];
  }

  #records(): Model[] {
    for (const [index, item] of this.#all.entries()) {
      if (!(item instanceof Model)) this.#all[index] = this.#recordOf(item);
    }
    return this.#all as Model[];
  }

  #recordOf(row: Row): Model {
    const model = this.getModel();
    const found = typeof model === "string" ? (findClass(model) as unknown as typeof Model) : model;
    this.#ownModel ??= modelOf(this.getFields() ?? []);
    return this.#follow((found ?? this.#ownModel).create(row));
  }

  #follow(record: Model): Model {
    record.on("change", this.#tellUpdate, this);
    record.store = this;
    return record;
  }

  #tellUpdate(record: Model, names: string[]): void {
    this.fire("update", this, record, names);
  }

  #release(records: unknown[]): void {
    for (const record of records) if (record instanceof Model) record.un("change", this.#tellUpdate, this);
  }

  #refresh(): void {
    const sorters = [...this.#groupSorters(), ...(this.getSorters() ?? [])];
    if (sorters.length === 0 && !this.#filter) this.#shown = this.#all;
    else {
      const passing = this.#filter ? this.#records().filter(this.#filter) : [...this.#records()];
      this.#shown = passing.sort((a, b) => compareByAll(sorters, a, b));
    }
    this.fire("refresh", this);
  }

  #groupSorters(): (Sorter | Compare)[] {
    const grouper = this.getGrouper();
    if (!grouper) return [];
    const { sortProperty: property, groupFn } = grouper;
    return [{ property }, (a, b) => groupFn(a).localeCompare(groupFn(b))];
  }
}

function textTest(
  field: string,
  value: unknown,
  anyMatch = false,
  caseSensitive = false,
  exactMatch = false,
): RecordTest {
  const form = (text: unknown) => (caseSensitive ? String(text ?? "") : String(text ?? "").toLowerCase());
  const wanted = form(value);
  return (record) => {
    const text = form(record.get(field));
    return exactMatch ? text === wanted : anyMatch ? text.includes(wanted) : text.startsWith(wanted);
  };
}

function compareByAll(sorters: (Sorter | Compare)[], a: Model, b: Model): number {
  for (const sorter of sorters) {
    const order = typeof sorter === "function" ? sorter(a, b) : compareBy(sorter, a, b);
    if (order !== 0) return order;
  }
  return 0;
}

function modelOf(fields: (ModelField | string)[]): typeof Model {
  return class extends Model {
    static override readonly fields = fields;
  };
}

function compareBy({ property, direction }: Sorter, a: Model, b: Model): number {
  const order = compareValues(a.sortValueOf(property) ?? "", b.sortValueOf(property) ?? "");
  return direction === "DESC" ? -order : order;
}

/** Sorts as people expect: "Ärzte" among the words with A, and capitals together with small letters. */
const alphabet = new Intl.Collator(undefined, { sensitivity: "accent" });

/** Compares two values, texts as in a dictionary. */
export function compareValues(first: unknown, second: unknown): number {
  if (typeof first === "string" && typeof second === "string") return alphabet.compare(first, second);
  return first! < second! ? -1 : first! > second! ? 1 : 0;
}
