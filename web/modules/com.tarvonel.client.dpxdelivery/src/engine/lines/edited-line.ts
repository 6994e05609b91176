import type { ValueSource } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import type { TransactionRecord } from "#modules/com.tarvonel.client.offline.sal.model/src/impl";
import { hasRight } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/rights";
import { currentIdOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import { Constants } from "../../constants.ts";
import { BoundRecord } from "../bound-record.ts";
import type { Pair } from "../fields/binding.ts";
import { pairOf } from "../values.ts";
import type { DPXPageDetail } from "./page-detail.ts";

/** A line in the store of its grid. */
export interface LineRow {
  data: Record<string, unknown>;
  /** The grid takes what it doesn't show from here when the page is saved. A line that is only shown has none. */
  raw?: Record<string, unknown>;
  /** Also shows the value. */
  set?(fieldName: string, value: unknown): void;
}

/** A line as its row shows it. One that was copied from another record gets no id there before the page is read anew. */
export interface ShownLine {
  Id?: string;
  sourceRecordId?: string;
}

export function isSameLine(row: ShownLine, line: ShownLine): boolean {
  return row.Id ? currentIdOf(row.Id) === currentIdOf(line.Id) : row.sourceRecordId === line.sourceRecordId;
}

/** The line that a section's editors show. What is changed reaches it when the technician confirms, and not before. */
export class EditedLine extends BoundRecord {
  #row?: LineRow;
  #isLocked = false;
  readonly #changes = new Map<string, Pair>();

  constructor(private readonly section: DPXPageDetail) {
    super();
  }

  open(row?: LineRow): void {
    this.#row = row;
    this.#isLocked = this.isTaken;
    this.#changes.clear();
  }

  /** As it was when the line was opened: a sync in between must not swallow what is typed. */
  override get isLocked(): boolean {
    return this.#isLocked;
  }

  /** Whether the org has the line by now, and takes no changes of it. */
  get isTaken(): boolean {
    const { root, objectName } = this.section;
    return !hasRight("updateable", this.#row?.data["Id"] as string, root.getObjectInfo(objectName));
  }

  override get isOpen(): boolean {
    return Boolean(this.#row);
  }

  get isChanged(): boolean {
    return this.bindings.some((binding) => binding.isChanged);
  }

  /** A line of the page: sections may overlap. */
  isLine(line: TransactionRecord, alias: string): boolean {
    const row: ShownLine = this.#row?.data ?? {};
    return isSameLine(row, line) && Boolean(row.Id || alias === this.section.layoutId);
  }

  /** What confirming would put into the line now. Once the line is closed, nothing checks it any more. */
  get input(): TransactionRecord {
    const typed = this.bindings.filter((binding) => binding.isChanged && !binding.isInvalid);
    const changes = [...this.#changes, ...typed.map((binding) => [binding.path, pairOf(binding.getValue())] as const)];
    const values = changes.map(([fieldapiname, fieldvalue]) => [fieldapiname, { fieldapiname, fieldvalue }]);
    return Object.fromEntries(values);
  }

  confirm(): void {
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

  /** A line also looks to the header. */
  override getRelatedValue(fieldName: string, source?: ValueSource): unknown {
    if (source !== "CURRENTRECORDHEADER") return super.getRelatedValue(fieldName);
    return this.section.root.getDataModel().getRelatedValue(fieldName);
  }

  override setValueToPath(name: string, value: unknown): void {
    this.#change(name, pairOf(value));
  }

  /** Without a line, what those will have that a lookup adds. */
  override getReferenceValueFromPath(name: string): unknown {
    const pair = this.#changes.get(name) ?? this.#row?.data[`${name}__key`];
    if (pair) return { fieldvalue: pair };
    return this.#row ? this.#row.data[name] : this.section.parent[name];
  }

  override setReferenceValueToPath(name: string, value: unknown): void {
    this.#change(name, pairOf(value));
  }

  /** Every line keeps a record type. */
  #change(name: string, pair: Pair): void {
    if (name !== Constants.RECORD_TYPE_ID || pair.key) this.#changes.set(name, pair);
  }
}
