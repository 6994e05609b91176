import { BaseObject } from "#lib/api";
import { isEmpty, KLOR } from "#lib/utils";
import type { WrappedValue } from "#modules/com.tarvonel.client.data/src/impl";
import type { ValueSource } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import type { TransactionRecord } from "#modules/com.tarvonel.client.offline.sal.model/src/impl";
import type { BoundRecord } from "../bound-record.ts";
import type { DPXPageModel } from "../page-model.ts";
import { storedValue } from "../values.ts";

/** What shows a field, and lets it be changed. */
export interface Editor {
  /** The field's node. */
  compositionMetamodel?: { datatype?: string; lookupContext?: string | null };
  /** A picklist refuses values that are not among its choices. */
  forceSelection?: boolean;
  /** Somebody is choosing, and has the value before their eyes that the field had when they began. */
  isChoosing?: boolean;
  /** Whether no record can take what stands there. */
  getIsInvalid?(): boolean;
}

/** Called on the editor. */
export type Setter = (this: never, value: never, params?: never) => void;
export type Getter = (this: never) => unknown;

export interface Handler<Result> {
  handler?(this: never): Result;
  context?: unknown;
}

export interface Validation {
  isValid: boolean;
  message?: string;
  /** Makes a warning of a valid result. */
  additionalInfo?: { isWarning?: boolean };
  /** Brings the cause into view. */
  errorCorrectionhandler?: (...parameters: unknown[]) => void;
  [detail: string]: unknown;
}

/** Whether a lookup field holds a record, and not only what somebody has typed. */
export interface Resolution {
  isResolved: boolean;
  isDetailsSection?: boolean;
  /** Looks the typed text up. */
  resolver?(): PromiseLike<Resolved[]>;
  /** A lookup that depends on another field waits until that one is resolved. */
  context?: Editor;
}

export interface Resolved {
  /** No record was found. */
  countIsZero?: boolean;
  errorDetails?: object | object[];
  canContinueAfterResolve?: boolean;
}

/** A stored value and what is shown for it. */
export type Pair = WrappedValue["fieldvalue"] & { isNameSyncData?: boolean; hasViewDPX?: boolean };

/** Lines as grids have them: what is shown stands under the field's name, the pair under the name with "__key". */
export interface FlatLines {
  lines: FlatLine[];
}

/** What the technician has confirmed in a line, by field. */
export interface ChangedLine {
  Id: string;
  values: ReadonlyMap<string, Pair>;
}

export type FlatLine = Record<string, unknown> & Pick<TransactionRecord, "Id">;

/** Ties a field of a record to its editor, as long as there is one. */
export class DPXPageModelBinding<Model extends BoundRecord = BoundRecord> extends BaseObject {
  #setter?: Setter;
  #getter?: Getter | null;
  #context?: unknown;
  #validator?: Handler<Validation>;
  #resolver?: Handler<Resolution>;
  /** What the editor has made of the record's value. */
  #shown?: string;
  /** The record's value when it was shown. */
  #read?: string;

  constructor(
    protected readonly model: Model,
    /** The name of the field, or "details." and the layout id of a line section. */
    readonly path: string,
    /** How many others decide what the field may hold. */
    readonly rank = 1,
  ) {
    super();
  }

  override toString(): string {
    return super.toString(this.path);
  }

  /** Takes the place of the editor before. Without a getter the field is only shown. */
  attach(setter: Setter, getter?: Getter | null, context?: unknown): this {
    this.#setter = setter;
    this.#getter = getter;
    this.#context = context;
    this.#validator = this.#resolver = this.#shown = undefined;
    if (getter && this.model.isOpen) this.executeBinding();
    return this;
  }

  get isEdited(): boolean {
    return Boolean(this.#getter);
  }

  /** Editors write some values in a form of their own, which is no change yet. */
  get isChanged(): boolean {
    return this.#shown !== undefined && this.#shown !== this.#held();
  }

  get isChoosing(): boolean {
    return this.isEdited && Boolean(this.editor?.isChoosing);
  }

  get isInvalid(): boolean {
    return this.isEdited && Boolean(this.editor?.getIsInvalid?.());
  }

  /**
   * Whether the record's value can be shown anew without taking away what somebody has begun to change. To a field without an
   * editor only another value is news: those that depend on it would drop choices that are no longer offered.
   */
  get isOpenToRecord(): boolean {
    return this.isEdited ? !this.isChanged && !this.isChoosing : this.#isOutdated;
  }

  /** The record has another value by now, as from a second editor of the same field. */
  get #isOutdated(): boolean {
    return this.#read !== this.textOf(this.read());
  }

  setValidator(validator: Handler<Validation>): void {
    this.#validator = validator;
  }

  setResolver(resolver: Handler<Resolution>): void {
    this.#resolver = resolver;
  }

  validateBinding(): Validation {
    return this.#validator?.handler?.call(this.#validator.context as never) ?? { isValid: true };
  }

  resolveBinding(): Resolution {
    return this.#resolver?.handler?.call(this.#resolver.context as never) ?? { isResolved: true };
  }

  /** Shows the record's value. */
  executeBinding(): void {
    const value = this.read();
    this.#read = this.textOf(value);
    this.noteExecution();
    this.show(value);
    this.#shown = this.#held();
  }

  protected noteExecution(kind = "binding"): void {
    const logger = KLOR.getLoggingService().getLogger("DPXDELIVERY-PAGE-MODEL-BINDING");
    logger.info(`Executing (set)${kind} for => ${this.path}`);
  }

  /** Takes over what was changed in the editor. Where the record has nothing, a check box without a tick is a value, too. */
  persistBinding(): void {
    if (!this.isEdited || !(this.isChanged || (isEmpty(this.read()) && !this.#isOutdated))) return;
    this.store(this.getValue());
    this.#shown = this.#held();
  }

  getValue(): unknown {
    return this.#getter ? this.#getter.call(this.#context as never) : this.read();
  }

  /** Changes what the editor holds; without one, the record itself. */
  setValue(value: unknown, params?: unknown): void {
    if (this.isEdited) {
      this.show(value, params);
    } else {
      this.store(value);
      this.executeBinding();
    }
  }

  getRelatedBindingValue(fieldName: string, source?: ValueSource): unknown {
    return this.model.getRelatedValue(fieldName, source);
  }

  #held(): string | undefined {
    return this.isEdited ? JSON.stringify([this.getValue()]) : undefined;
  }

  protected get editor(): Editor | undefined {
    return this.#context as Editor | undefined;
  }

  protected show(value: unknown, params?: unknown): void {
    this.#setter?.call(this.#context as never, value as never, params as never);
  }

  /** Tells the record's values from each other. */
  protected textOf(value: unknown): string {
    return JSON.stringify([value]);
  }

  /** What is stored counts: code snippets may leave an old text beside a new value. */
  protected read(): unknown {
    return storedValue(this.model.getReferenceValueFromPath(this.path));
  }

  protected store(value: unknown): void {
    this.model.setValueToPath(this.path, value);
  }
}

/** Choices that a mapping, a rule or the server has set are shown, even if the technician couldn't make them. */
export class DPXPageModelPicklistBinding extends DPXPageModelBinding {
  protected override show(value: unknown, params?: unknown): void {
    const { editor } = this;
    if (editor) editor.forceSelection = false;
    try {
      super.show(value, params);
    } finally {
      if (editor) editor.forceSelection = true;
    }
  }
}

/** Lookups exchange pairs of id and name. */
export class DPXPageModelReferenceBinding extends DPXPageModelBinding {
  protected override noteExecution(): void {
    super.noteExecution(" reference binding");
  }

  protected override read(): unknown {
    const value = this.model.getReferenceValueFromPath(this.path);
    const { fieldvalue } = (value ?? {}) as { fieldvalue?: Pair };
    return fieldvalue ? { ...fieldvalue } : value;
  }

  protected override store(value: unknown): void {
    const { key = null, value: name = null } = (typeof value === "object" && value ? value : {}) as Partial<Pair>;
    this.model.setReferenceValueToPath(this.path, { fieldvalue: { key, value: name } });
  }
}

/** Ties a line section to its grid. */
export class DPXPageModelDetailBinding extends DPXPageModelBinding<DPXPageModel> {
  protected override noteExecution(): void {}

  protected override read(): unknown {
    return this.model.getDetailValueFromPath(this.path);
  }

  protected override store(value: unknown): void {
    this.model.setDetailValueToPath(this.path, value as FlatLines);
  }

  /** What is typed into an open line would go to a row that the grid no longer has. */
  override get isOpenToRecord(): boolean {
    const section = this.model.getModelRoot().getDetailMetaModel()?.getDetail(this.path);
    return !(this.isEdited && section?.record.isOpen) && super.isOpenToRecord;
  }

  /** A grid that edits its lines knows what has changed: there may be hundreds, which take long to write down. */
  protected override textOf(value: unknown): string {
    return this.isEdited ? "" : super.textOf(value);
  }

  /** The grid calls back when it has the lines. */
  onNewRecordsAdded(records: FlatLines, onSuccess?: () => void): void {
    this.show(records, { type: "ADDED", onSuccess });
  }

  onRecordsDeleted(records: { rowIndex: number }[]): void {
    this.show(records, { type: "DELETED" });
  }

  onLineChanged(change: ChangedLine): void {
    this.show(change, { type: "CHANGED" });
  }
}

const engine = KLOR.Package("com.tarvonel.client.dpxdelivery.engine");
engine.Class("DPXPageModelBinding", DPXPageModelBinding);
engine.Class("DPXPageModelPicklistBinding", DPXPageModelPicklistBinding);
engine.Class("DPXPageModelReferenceBinding", DPXPageModelReferenceBinding);
engine.Class("DPXPageModelDetailBinding", DPXPageModelDetailBinding);
