import type { Event } from "#lib/api";
import { isEmpty, KLOR } from "#lib/utils";
import { unwrap, type WrappedValue } from "#modules/com.tarvonel.client.data/src/impl";
import type { DPXDeliveryData, TransactionRecord } from "#modules/com.tarvonel.client.offline.sal.model/src/impl";
import type { RecordData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/writing/column-values";
import { hasRight } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/rights";
import { knownRow } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/records/row-as-read";
import { currentIdOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import { Constants } from "../constants.ts";
import { BoundRecord } from "./bound-record.ts";
import {
  type ChangedLine,
  type DPXPageModelBinding,
  DPXPageModelDetailBinding,
  DPXPageModelPicklistBinding,
  DPXPageModelReferenceBinding,
  DPXPageModelTextBinding,
  type FlatLine,
  type FlatLines,
  type Getter,
  type Resolution,
  type Setter,
  type Validation,
} from "./fields/binding.ts";
import { completeNewLines } from "./lines/new-line-values.ts";
import type { DPXPageMetaModel } from "./page-meta-model.ts";
import { storedValue } from "./values.ts";

/** The result of `readBindings`. */
export interface ReadResult {
  /** False if something isn't valid. Then no value was written to the records. */
  canContinue: boolean;
  validations: Validation[];
  errors: Validation[];
  warnings: Validation[];
  hasWarnings: boolean;
}

type EditorParts = [setter: Setter, getter?: Getter | null, context?: unknown];

interface AddedLines {
  newRecords: { lines: TransactionRecord[] };
  bindingPath: string;
  onSuccess?(): void;
}

/** The records of an open page, tied to the editors that show them. */
export class DPXPageModel extends BoundRecord {
  readonly #logger = KLOR.getLoggingService().getLogger("DPXDELIVERY-PAGE-MODEL");
  /** Whether the technician has changed the records since they were loaded or saved. */
  #isChanged = false;
  #data?: DPXDeliveryData;

  constructor(private readonly parent: DPXPageMetaModel) {
    super();
  }

  destroy(): void {
    this.#data?.unbindContext(this);
  }

  override get isOpen(): boolean {
    return Boolean(this.#data);
  }

  override get isLocked(): boolean {
    const { objectName } = this.parent.getHeaderMetaModel();
    return !hasRight("updateable", this.parent.getDeliveryEngine().fileOwnerId, this.parent.getObjectInfo(objectName));
  }

  getModelRoot(): DPXPageMetaModel {
    return this.parent;
  }

  getData(): DPXDeliveryData | undefined {
    return this.#data;
  }

  /** Takes the records that were loaded. The formulas run before anything is shown. */
  setData(data: DPXDeliveryData, executeBindings = false): void {
    this.#data?.unbindContext(this);
    this.#data = data;
    this.#isChanged = false;
    this.parent.evaluateFieldUpdateRules();
    data.bind("MODEL_UPDATED", () => this.executeBinding(true), this); // the technician may type while a code snippet runs
    data.bind("DETAIL_RECORDS_ADDED", this.#addLines, this);
    data.bind("DETAIL_RECORDS_DELETED", this.#deleteLines, this);
    if (executeBindings) this.executeBinding();
  }

  /** The ids of the record, of its lines, and of the records to which they refer. */
  getShownIds(): Set<unknown> {
    const { details = {}, ...header } = this.#data?.getRawValues() ?? {};
    const lines = Object.values(details).flatMap((section) => section.lines);
    const values = [header, ...lines].flatMap((record) => Object.values(record).map(storedValue));
    return new Set(values.map((value) => (typeof value === "string" ? currentIdOf(value) : value)));
  }

  /** Whether the technician has done something here that would be lost if the records were reloaded. */
  hasUnsavedInput(): boolean {
    if (this.parent.isDisplayOnly) return false; // even if sorting a grid looks like a change
    const isTyped = this.bindings.some((binding) => binding.isChanged);
    return this.#isChanged || isTyped || this.parent.lineSections.some(({ record }) => record.isOpen);
  }

  /** Whether the technician is changing something here, including a value that they are still choosing. */
  get isInUse(): boolean {
    return this.hasUnsavedInput() || this.bindings.some((binding) => binding.isChoosing);
  }

  /** For code that has changed the records without an editor, or is about to. */
  noteChange(): void {
    this.#isChanged = true;
  }

  noteSaved(): void {
    this.#isChanged = false;
  }

  // For editors of other modules, and for fields that are in no layout

  createBinding(path: string, ...editor: EditorParts): DPXPageModelBinding {
    return this.addBinding(new DPXPageModelTextBinding(this, path).attach(...editor));
  }

  createPicklistBinding(path: string, ...editor: EditorParts): DPXPageModelPicklistBinding {
    return this.addBinding(DPXPageModelPicklistBinding.create(this, path).attach(...editor));
  }

  createReferenceBinding(path: string, ...editor: EditorParts): DPXPageModelReferenceBinding {
    return this.addBinding(DPXPageModelReferenceBinding.create(this, path).attach(...editor));
  }

  /** For "details." and the layout id of a line section. */
  createDetailBinding(path: string, ...editor: EditorParts): DPXPageModelDetailBinding {
    return this.addBinding(DPXPageModelDetailBinding.create(this, path).attach(...editor));
  }

  override executeBinding(keepsInput = false): void {
    this.#logger.info("Executing data bindings...");
    super.executeBinding(keepsInput);
  }

  /** Updates a read-only page: the given fields of the header, and all lines. */
  executeBindingForViewWithDetails(modifiedFieldNames: readonly string[]): void {
    for (const name of modifiedFieldNames) this.getBindingHash()[name]?.executeBinding();
    for (const binding of this.bindings) if (binding.path.includes("details.")) binding.executeBinding();
  }

  resolveBindings(): Resolution[] {
    return this.bindings.map((binding) => binding.resolveBinding());
  }

  /** Writes the editors' values into the records, unless one of them isn't valid. */
  readBindings(validate = false): ReadResult {
    const validations = validate ? this.validateBindings() : [];
    const errors = validations.filter(({ isValid }) => !isValid);
    const warnings = validations.filter(({ isValid, additionalInfo }) => isValid && additionalInfo);
    const canContinue = errors.length === 0;
    if (canContinue && !this.parent.isDisplayOnly) {
      this.#isChanged = this.hasUnsavedInput();
      for (const binding of this.bindings) binding.persistBinding();
    }
    return { canContinue, validations, errors, warnings, hasWarnings: warnings.length > 0 };
  }

  setValueToPath(path: string, value: unknown): void {
    const isPair = typeof value === "object" && value && !Array.isArray(value) && Object.keys(value).length > 0;
    this.setReferenceValueToPath(path, isPair ? { fieldvalue: value } : value);
  }

  /** The display text of a value, except for the record type, which gives its id. */
  getValueFromPath(path: string): unknown {
    const value = this.getReferenceValueFromPath(path);
    return path === Constants.RECORD_TYPE_ID ? storedValue(value) : unwrap(value);
  }

  override formerValue(path: string): unknown {
    return this.#data && knownRow(this.#data.getRawValues() as RecordData)?.[path];
  }

  /** The value as the record holds it. */
  getReferenceValueFromPath(path: string): unknown {
    return this.#data?.getValueFromPath(path);
  }

  setReferenceValueToPath(path: string, value: unknown): void {
    this.#data?.setValueToPath(path, value);
  }

  /** The lines of a section as a grid shows them. The grid may change them. */
  getDetailValueFromPath(path: string): FlatLines {
    const { lines = [] } = (this.getReferenceValueFromPath(path) ?? {}) as Partial<{ lines: TransactionRecord[] }>;
    return { lines: lines.map((line) => this.flatten({ ...line }, path)) };
  }

  setDetailValueToPath(path: string, { lines }: FlatLines): void {
    const section = this.getReferenceValueFromPath(path) as { lines: TransactionRecord[] } | undefined;
    if (section) this.updateRecords(section, { lines });
  }

  /** Writes what a grid holds into the lines of a section. */
  updateRecords<Section extends { lines: TransactionRecord[] }>(section: Section, fromGrid: FlatLines): Section {
    updateLines(section.lines, fromGrid.lines);
    return section;
  }

  /** Sections may overlap: a line that was changed in one of them is updated in all. */
  shareLine(change: ChangedLine, from: string): void {
    for (const [alias, { lines }] of Object.entries(this.#data?.getRawValues().details ?? {})) {
      const isShown = alias !== from && lines.some(({ Id }) => currentIdOf(Id) === currentIdOf(change.Id));
      if (isShown) for (const grid of this.#gridsAt(`details.${alias}`)) grid.onLineChanged(change);
    }
  }

  /** Changes the line itself: each field gets its display text, and the pair with the stored value is put beside it. */
  flatten(line: TransactionRecord, path: string): FlatLine {
    const section = this.parent.getDetailMetaModel()?.getDetail(path);
    for (const [name, value] of Object.entries(line)) {
      const { fieldvalue } = (value ?? {}) as Partial<WrappedValue>;
      if (!fieldvalue || name === "attributes") continue;
      const pair = { ...fieldvalue };
      line[`${name}__key`] = pair;
      line[name] = section ? section.textOf(name, pair) : pair.value;
    }
    return line as FlatLine;
  }

  async #addLines({ data }: Event<AddedLines>): Promise<void> {
    const { newRecords, bindingPath, onSuccess } = data!;
    await completeNewLines(this, newRecords.lines, bindingPath);
    const lines = newRecords.lines.map((line) => this.flatten(line, bindingPath));
    this.setDetailValueToPath(bindingPath, { lines }); // because a grid writes back only the fields that were changed in it
    for (const grid of this.#gridsAt(bindingPath))
      grid.onNewRecordsAdded({ lines: lines.map((line) => ({ ...line })) });
    onSuccess?.();
  }

  #deleteLines({ data }: Event<{ lines: { rowIndex: number }[]; bindingPath: string }>): void {
    this.noteChange();
    for (const grid of this.#gridsAt(data!.bindingPath)) grid.onRecordsDeleted(data!.lines);
  }

  /** The grids of a section: another module may show its lines, too. */
  #gridsAt(path: string): DPXPageModelDetailBinding[] {
    return this.bindings.filter(
      (binding): binding is DPXPageModelDetailBinding =>
        binding instanceof DPXPageModelDetailBinding && binding.path === path,
    );
  }
}

/**
 * Matches a grid's lines to the stored ones by id. Lines that have no id in the grid are matched in order, since a save may
 * have given them ids in the meantime.
 */
function updateLines(lines: TransactionRecord[], fromGrid: FlatLine[]): void {
  const known = new Set(fromGrid.map(({ Id }) => Id).filter((id) => id));
  const byId = new Map(lines.map((line) => [line.Id, line]));
  const others = lines.filter(({ Id }) => !known.has(Id));
  for (const shown of fromGrid) {
    const line = shown.Id ? byId.get(shown.Id) : others.shift();
    if (line) updateLine(line, shown);
  }
}

function updateLine(line: TransactionRecord, shown: FlatLine): void {
  if (!shown["__new"]) delete line["__new"];
  for (const [name, value] of Object.entries(shown)) {
    if (["Id", "attributes"].includes(name) || name.endsWith("__key") || name.startsWith("_")) continue;
    const pair = shown[`${name}__key`];
    const kept = isEmpty(pair) ? value : pair;
    line[name] = asStored(name, kept);
  }
}

function asStored(fieldapiname: string, value: unknown): unknown {
  if (typeof value !== "object" || !value || Object.keys(value).length === 0) return value;
  const { key, value: shown } = value as WrappedValue["fieldvalue"];
  return { fieldapiname, fieldvalue: { key, value: shown } } satisfies WrappedValue;
}

KLOR.Package("com.tarvonel.client.dpxdelivery.engine").Class("DPXPageModel", DPXPageModel);
