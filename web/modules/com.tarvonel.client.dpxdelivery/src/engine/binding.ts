import { BaseObject } from "#lib/api";
import { KLOR } from "#lib/utils";
import type { WrappedValue } from "#modules/com.tarvonel.client.data/src/impl";
import type { TransactionRecord } from "#modules/com.tarvonel.client.offline.sal.model/src/impl";
import type { DPXPageModel } from "./page-model.ts";

/** What shows a field, and lets it be changed. */
export interface Editor {
  /** The field's node. */
  compositionMetamodel?: { datatype?: string; lookupContext?: string | null };
  /** A picklist refuses values that are not among its choices. */
  forceSelection?: boolean;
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

export type FlatLine = Record<string, unknown> & Pick<TransactionRecord, "Id">;

/** Ties a field of the header to its editor. */
export class DPXPageModelBinding extends BaseObject {
  #validator?: Handler<Validation>;
  #resolver?: Handler<Resolution>;

  constructor(
    protected readonly model: DPXPageModel,
    /** The name of the field, or "details." and the layout id of a line section. */
    readonly path: string,
    private readonly setter: Setter,
    private readonly getter?: Getter | null,
    protected readonly context?: unknown,
  ) {
    super();
  }

  override toString(): string {
    return super.toString(this.path);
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
    this.setValue(this.model.getValueFromPath(this.path));
  }

  /** Takes over what the editor holds. */
  persistBinding(): void {
    if (this.getter) this.store(this.getValue());
  }

  protected store(value: unknown): void {
    this.model.setValueToPath(this.path, value);
  }

  getValue(): unknown {
    return this.getter?.call(this.context as never);
  }

  setValue(value: unknown, params?: unknown): void {
    this.setter.call(this.context as never, value as never, params as never);
  }

  /** What filters of lookups compare with: a field of the header, and of a reference its id. */
  getRelatedBindingValue(fieldName: string, _source?: string): unknown {
    const value = this.model.getBindingHash()[fieldName]?.getValue();
    return (typeof value === "object" && value ? (value as Pair).key : value) ?? "";
  }
}

/** Choices that a mapping, a rule or the server has set are shown, even if the technician couldn't make them. */
export class DPXPageModelPicklistBinding extends DPXPageModelBinding {
  override setValue(value: unknown, params?: unknown): void {
    const editor = this.context as Editor;
    editor.forceSelection = false;
    try {
      super.setValue(value, params);
    } finally {
      editor.forceSelection = true;
    }
  }
}

/** Lookups exchange pairs of id and name. */
export class DPXPageModelReferenceBinding extends DPXPageModelBinding {
  override executeBinding(): void {
    const value = this.model.getReferenceValueFromPath(this.path);
    const { fieldvalue } = (value ?? {}) as { fieldvalue?: Pair };
    this.setValue(fieldvalue ? { ...fieldvalue } : value);
  }

  protected override store(value: unknown): void {
    const { key = null, value: name = null } = (typeof value === "object" && value ? value : {}) as Partial<Pair>;
    this.model.setReferenceValueToPath(this.path, { fieldvalue: { key, value: name } });
  }
}

/** Ties a line section to its grid. */
export class DPXPageModelDetailBinding extends DPXPageModelBinding {
  override executeBinding(): void {
    this.setValue(this.model.getDetailValueFromPath(this.path));
  }

  protected override store(value: unknown): void {
    this.model.setDetailValueToPath(this.path, value as FlatLines);
  }

  /** The grid calls back when it has the lines. */
  onNewRecordsAdded(records: FlatLines, onSuccess?: () => void): void {
    this.setValue(records, { type: "ADDED", onSuccess });
  }

  onRecordsDeleted(records: { rowIndex: number }[]): void {
    this.setValue(records, { type: "DELETED" });
  }
}

const engine = KLOR.Package("com.tarvonel.client.dpxdelivery.engine");
engine.Class("DPXPageModelBinding", DPXPageModelBinding);
engine.Class("DPXPageModelPicklistBinding", DPXPageModelPicklistBinding);
engine.Class("DPXPageModelReferenceBinding", DPXPageModelReferenceBinding);
engine.Class("DPXPageModelDetailBinding", DPXPageModelDetailBinding);
