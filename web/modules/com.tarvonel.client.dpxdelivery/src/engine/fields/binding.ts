import { BaseObject } from "#lib/api";
import { isEmpty, KLOR } from "#lib/utils";
import type { WrappedValue } from "#modules/com.tarvonel.client.data/src/impl";
import type { ValueSource } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import type { TransactionRecord } from "#modules/com.tarvonel.client.offline.sal.model/src/impl";
import type { BoundRecord } from "../bound-record.ts";
import type { DPXPageModel } from "../page-model.ts";
import { storedValue } from "../values.ts";

/** The widget that shows a field and lets the technician change it. */
export interface Editor {
  /** The field in the page's model. */
  compositionMetamodel?: { datatype?: string; lookupContext?: string | null };
  /** A picklist refuses values that are not among its choices. */
  forceSelection?: boolean;
  /** Whether the technician is still choosing a value. Until they are done, the editor holds the old one. */
  isChoosing?: boolean;
  /** Whether the input can't be stored in any record. */
  getIsInvalid?(): boolean;
  /** All widgets say so. */
  isDestroyed?: boolean;
  /** All fields have it. */
  getStored?(): unknown;
  /** Tells "change" when its content has changed. */
  on?(event: string, listener: () => void, context?: unknown, options?: { own: boolean }): unknown;
}

/** Called with the editor as `this`. */
export type Setter = (this: never, value: never, params?: never) => void;
export type Getter = (this: never) => unknown;

export interface Handler<Result> {
  handler?(this: never): Result;
  context?: unknown;
}

export interface Validation {
  isValid: boolean;
  message?: string;
  /** With `isWarning`, a result that counts as valid is a warning. */
  additionalInfo?: { isWarning?: boolean };
  /** Scrolls to the cause. */
  errorCorrectionhandler?: (...parameters: unknown[]) => void;
  [detail: string]: unknown;
}

/** Called with each result, and with `isDone` when there are no more. */
export type ResolverCallback = (result?: Resolved | null, isDone?: boolean) => void;

/** Whether a lookup field holds a record, and not only typed text. */
export interface Resolution {
  isResolved: boolean;
  isDetailsSection?: boolean;
  /** Looks up the typed text. Some call back with the results, others return them. */
  resolver?(this: never, callback: ResolverCallback): PromiseLike<Resolved[] | undefined> | undefined;
  /** A lookup that depends on another field waits until that one is resolved. */
  context?: Editor;
}

export interface Resolved {
  /** Whether no record was found. */
  countIsZero?: boolean;
  errorDetails?: object | object[];
  canContinueAfterResolve?: boolean;
}

/** A stored value and what is shown for it. */
export type Pair = WrappedValue["fieldvalue"] & { isNameSyncData?: boolean; hasViewDPX?: boolean };

/** Lines as grids hold them: the field's name has the text that is shown, the name with "__key" the pair. */
export interface FlatLines {
  lines: FlatLine[];
}

/** What the technician has confirmed in a line, by field. */
export interface ChangedLine {
  Id: string;
  values: ReadonlyMap<string, Pair>;
}

export type FlatLine = Record<string, unknown> & Pick<TransactionRecord, "Id">;

/** Ties a field of a record to its editor, if it has one. */
export class DPXPageModelBinding<Model extends BoundRecord = BoundRecord> extends BaseObject {
  #setter?: Setter;
  #getter?: Getter | null;
  #context?: unknown;
  #validator?: Handler<Validation>;
  #resolver?: Handler<Resolution>;
  /** What the editor held right after it was given the record's value, which it may format in its own way. */
  #shown?: string;
  /** The record's value when it was shown. */
  #given?: string;
  /** Another module has a value of its own for the field, whatever the record holds. */
  #isWorkedOut = false;

  constructor(
    protected readonly model: Model,
    /** The name of the field, or "details." and the layout id of a line section. */
    readonly path: string,
    /** The field's level in a chain of dependent fields. Lower ranks are shown first. */
    readonly rank = 1,
  ) {
    super();
  }

  override toString(): string {
    return super.toString(this.path);
  }

  /** Ties another editor to the field. Without a getter the field is only shown. */
  attach(setter: Setter, getter?: Getter | null, context?: unknown): this {
    this.#setter = setter;
    this.#getter = getter;
    this.#context = context;
    this.#validator = this.#resolver = this.#shown = undefined;
    this.#isWorkedOut = false;
    if (getter && this.model.isOpen) this.executeBinding();
    const { editor } = this;
    if (getter) editor?.on?.("change", () => this.editor === editor && this.share(), undefined, { own: true });
    return this;
  }

  get isEdited(): boolean {
    return Boolean(this.#getter);
  }

  /** Whether the editor's content has changed since it was given the record's value. */
  get isChanged(): boolean {
    return this.#shown !== undefined && this.#shown !== this.#held();
  }

  /** Whether the editor holds the number that the record had before the technician changed anything, decimals aside. */
  get isFormerNumber(): boolean {
    const former = this.model.formerValue(this.path);
    return Boolean(former) && Math.trunc(Number(this.getValue())) === Math.trunc(Number(former));
  }

  get isChoosing(): boolean {
    return this.isEdited && Boolean(this.editor?.isChoosing);
  }

  get isInvalid(): boolean {
    return this.isEdited && Boolean(this.editor?.getIsInvalid?.());
  }

  /**
   * Whether the record's value can be shown again without overwriting what the technician has begun to change. A field without
   * an editor is only shown again if its value has changed: otherwise dependent fields would drop their choices for no reason.
   */
  get isOpenToRecord(): boolean {
    return this.isEdited ? !this.isChanged && !this.isChoosing : this.isOutdated;
  }

  /** The record's value has changed since it was shown, for example through a second editor of the same field. */
  get isOutdated(): boolean {
    return this.#given !== this.textOf(this.given());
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
    const value = this.given();
    this.#given = this.textOf(value);
    this.noteExecution();
    this.show(value);
    this.#shown = this.#held();
    this.#isWorkedOut = this.isEdited && this.isOwnValue(value);
  }

  protected noteExecution(kind = "binding"): void {
    const logger = KLOR.getLoggingService().getLogger("DPXDELIVERY-PAGE-MODEL-BINDING");
    logger.info(`Executing (set)${kind} for => ${this.path}`);
  }

  /**
   * Writes what was changed in the editor into the record. An empty record field also takes an unchanged value: a check box
   * without a tick is stored as false.
   */
  persistBinding(): void {
    const isFirst = () => isEmpty(this.read()) && !this.isOutdated;
    if (!this.isEdited || !(this.isChanged || this.#isWorkedOut || isFirst())) return;
    this.store(this.getValue());
    this.#shown = this.#held();
  }

  getValue(): unknown {
    return this.#getter ? this.#getter.call(this.#context as never) : this.read();
  }

  /** Changes the value in the editor, or in the record if the field has no editor. */
  setValue(value: unknown, params?: unknown): void {
    if (this.isEdited) {
      this.show(value, params);
    } else {
      this.store(value);
      this.executeBinding();
    }
  }

  /** Shows the input in the field's other editors. */
  share(): void {
    this.model.share(this);
  }

  getRelatedBindingValue(fieldName: string, source?: ValueSource): unknown {
    return this.model.getRelatedValue(fieldName, source);
  }

  #held(): string | undefined {
    return this.isEdited ? JSON.stringify([this.getValue()]) : undefined;
  }

  get editor(): Editor | undefined {
    return this.#context as Editor | undefined;
  }

  protected show(value: unknown, params?: unknown): void {
    this.#setter?.call(this.#context as never, value as never, params as never);
  }

  /** The record's value as the editor takes it. */
  protected given(): unknown {
    return this.read();
  }

  /** Whether the getter returns something else than the setter was given. A field only writes that in its own way. */
  protected isOwnValue(given: unknown): boolean {
    const isField = this.editor?.getStored !== undefined;
    const own = isField ? "" : plainText(this.getValue());
    return own !== "" && own !== plainText(given);
  }

  /** A text for comparing two values of the record. */
  protected textOf(value: unknown): string {
    return JSON.stringify([value]);
  }

  /** Uses the stored value: a code snippet may change that and leave the old display text beside it. */
  protected read(): unknown {
    return storedValue(this.model.getReferenceValueFromPath(this.path));
  }

  protected store(value: unknown): void {
    this.model.setValueToPath(this.path, value);
  }
}

/** For lists and for editors of other modules, which get what is shown for a value. */
export class DPXPageModelTextBinding extends DPXPageModelBinding<DPXPageModel> {
  protected override given(): unknown {
    return this.model.getValueFromPath(this.path);
  }
}

/** Also shows values set by a mapping, a rule or the server that the technician couldn't choose. */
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

/** For lookups, whose values are pairs of id and name. */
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

  /** A grid must not be refilled while one of its lines is open: the input there would go to a row that no longer exists. */
  override get isOpenToRecord(): boolean {
    const section = this.model.getModelRoot().getDetailMetaModel()?.getDetail(this.path);
    return !(this.isEdited && section?.record.isOpen) && super.isOpenToRecord;
  }

  /** Each grid keeps its own lines. */
  override share(): void {}

  protected override isOwnValue(): boolean {
    return false;
  }

  /** An editable grid keeps track of its own changes, and comparing the texts of hundreds of lines would take long. */
  protected override textOf(value: unknown): string {
    return this.isEdited ? "" : super.textOf(value);
  }

  /** Adds lines to the grid, which calls back when it has them. */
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

/** Text areas have line breaks of their own. */
function plainText(value: unknown): string {
  return String(storedValue(value) ?? "").replaceAll("\r\n", "\n");
}

const engine = KLOR.Package("com.tarvonel.client.dpxdelivery.engine");
engine.Class("DPXPageModelBinding", DPXPageModelBinding);
engine.Class("DPXPageModelPicklistBinding", DPXPageModelPicklistBinding);
engine.Class("DPXPageModelReferenceBinding", DPXPageModelReferenceBinding);
engine.Class("DPXPageModelDetailBinding", DPXPageModelDetailBinding);
