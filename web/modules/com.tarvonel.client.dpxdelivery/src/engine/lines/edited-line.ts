import type { ValueSource } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import type { TransactionRecord } from "#modules/com.tarvonel.client.offline.sal.model/src/impl";
import type { RecordData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/writing/column-values";
import { hasRight } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/rights";
import { knownRow } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/records/row-as-read";
import { currentIdOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import { Constants } from "../../constants.ts";
import { BoundRecord } from "../bound-record.ts";
import type { DPXPageModelBinding, Pair } from "../fields/binding.ts";
import { isSameValue, pairOf, storedValue } from "../values.ts";
import type { DPXPageDetail } from "./page-detail.ts";

/** A line in the store of its grid. */
export interface LineRow {
  data: Record<string, unknown>;
  /** Also holds the fields that the grid doesn't show, for the save. Missing if the line can't be edited. */
  raw?: Record<string, unknown>;
  /** Sets a value and shows it. */
  set?(fieldName: string, value: unknown): void;
}

/** A line as its grid knows it. A line copied from another record has no id there until the page is reloaded. */
export interface ShownLine {
  Id?: string;
  sourceRecordId?: string;
}

export function isSameLine(row: ShownLine, line: ShownLine): boolean {
  return row.Id ? currentIdOf(row.Id) === currentIdOf(line.Id) : row.sourceRecordId === line.sourceRecordId;
}

/** The line that a section's editors show. It takes their changes only when the technician confirms them. */
export class EditedLine extends BoundRecord {
  #row?: LineRow;
  #isLocked = false;
  readonly #changes = new Map<string, Pair>();
  /** What formulas make of the input. It is only shown: once the line is confirmed, the page's own formulas store it. */
  #computed: TransactionRecord = {};
  /** The fields that were left with another value since the formulas last ran. */
  readonly #left = new Set<DPXPageModelBinding>();
  #lastRun = Promise.resolve();

  constructor(private readonly section: DPXPageDetail) {
    super();
  }

  open(row?: LineRow): void {
    this.#row = row;
    this.#isLocked = this.isTaken;
    this.#changes.clear();
    this.#computed = {};
    this.#left.clear();
  }

  /** Fixed when the line is opened: if a sync locks the line later, the technician's input must not get lost. */
  override get isLocked(): boolean {
    return this.#isLocked;
  }

  /** Whether the line exists in the org by now, and the org accepts no changes to it from the technician. */
  get isTaken(): boolean {
    const { root, objectName } = this.section;
    return !hasRight("updateable", this.#row?.data["Id"] as string, root.getObjectInfo(objectName));
  }

  override get isOpen(): boolean {
    return Boolean(this.#row);
  }

  get isChanged(): boolean {
    return this.#changes.size > 0 || this.bindings.some((binding) => binding.isChanged);
  }

  /** Whether this line of the section `alias` is the one in the editors. A stored line may appear in several sections. */
  isLine(line: TransactionRecord, alias: string): boolean {
    const row: ShownLine = this.#row?.data ?? {};
    return isSameLine(row, line) && Boolean(row.Id || alias === this.section.layoutId);
  }

  /** The changes that the technician could confirm now. Invalid input is left out, since it wouldn't be checked again. */
  get input(): TransactionRecord {
    const typed = this.#typed.map((binding) => [binding.path, pairOf(binding.getValue())] as const);
    const changes = [...this.#changes, ...typed];
    return Object.fromEntries(changes.map(([name, pair]) => [name, { fieldapiname: name, fieldvalue: pair }]));
  }

  get #typed(): DPXPageModelBinding[] {
    return this.bindings.filter((binding) => binding.isChanged && !binding.isInvalid);
  }

  /** The line with the input. */
  get values(): TransactionRecord {
    const names = Object.keys(this.#row?.data ?? {}).filter((name) => !name.endsWith("__key"));
    return { ...Object.fromEntries(names.map((name) => [name, this.#held(name)])), ...this.input };
  }

  /** The formulas follow the input. If a lookup fills many fields at once, they run only once. */
  override share(changed: DPXPageModelBinding): void {
    super.share(changed);
    this.#left.add(changed);
    this.#lastRun = this.#lastRun.then(() => this.#compute()).catch(() => undefined); // if this fails, the page tries again
  }

  async #compute(): Promise<void> {
    const row = this.#row;
    const left = new Set(this.#left);
    this.#left.clear();
    if (!row || this.#isLocked || left.size === 0) return;
    const before = new Map(this.bindings.map((binding) => [binding, storedValue(binding.getValue())]));
    const computed = await this.section.root.rules.computeLine(this);
    if (row !== this.#row) return;
    // where somebody is typing again, the formulas run once more when that field is left
    const isStill = (binding: DPXPageModelBinding) => isSameValue(before.get(binding), storedValue(binding.getValue()));
    const filled = this.bindings.filter((binding) => binding.path in computed && isStill(binding));
    const typed = this.#typed.filter((binding) => filled.includes(binding) && left.has(binding));
    for (const binding of typed) binding.persistBinding(); // the formula may start from what was typed
    this.#computed = Object.fromEntries(filled.map(({ path }) => [path, computed[path]]));
    const isDue = (binding: DPXPageModelBinding) => binding.isOutdated && binding.isOpenToRecord;
    this.show(filled.filter((binding) => typed.includes(binding) || isDue(binding)));
  }

  confirm(): void {
    this.#computed = {}; // an editor that only shows a result has no input
    for (const binding of this.bindings) binding.persistBinding();
    if (this.#row) {
      for (const [name, pair] of this.#changes) this.section.fill(this.#row, name, pair);
      this.#share(this.#row.data["Id"]);
      for (const values of [this.#row.data, this.#row.raw]) delete values?.["__new"];
    }
    this.#changes.clear();
  }

  #share(Id: unknown): void {
    if (typeof Id !== "string" || this.#changes.size === 0) return;
    this.section.root.getDataModel().shareLine({ Id, values: this.#changes }, this.section.layoutId);
  }

  /** A lookup in a line may compare with a field of the header. */
  override getRelatedValue(fieldName: string, source?: ValueSource): unknown {
    if (source !== "CURRENTRECORDHEADER") return super.getRelatedValue(fieldName);
    return this.section.root.getDataModel().getRelatedValue(fieldName);
  }

  override setValueToPath(name: string, value: unknown): void {
    this.#change(name, pairOf(value));
  }

  override formerValue(name: string): unknown {
    return this.#row?.raw && knownRow(this.#row.raw as RecordData)?.[name];
  }

  /** While no line is open, lookups use this to read the values of the lines that they are about to add. */
  override getReferenceValueFromPath(name: string): unknown {
    return name in this.#computed ? this.#computed[name] : this.#held(name);
  }

  #held(name: string): unknown {
    const pair = this.#changes.get(name) ?? this.#row?.data[`${name}__key`];
    if (pair) return { fieldvalue: pair };
    return this.#row ? this.#row.data[name] : this.section.parent[name];
  }

  override setReferenceValueToPath(name: string, value: unknown): void {
    this.#change(name, pairOf(value));
  }

  /** A line always keeps a record type. */
  #change(name: string, pair: Pair): void {
    if (name !== Constants.RECORD_TYPE_ID || pair.key) this.#changes.set(name, pair);
  }
}
