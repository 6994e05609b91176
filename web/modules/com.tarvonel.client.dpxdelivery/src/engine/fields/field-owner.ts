import { CompositionMetaModel } from "#modules/com.tarvonel.client.dpxconsole/src/api";
import type {
  Choice,
  LayoutField,
  RecordType,
  TransactionField,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import { Constants } from "../../constants.ts";
import type { BoundRecord } from "../bound-record.ts";
import { type FieldRecord, fieldNameOf } from "../layout-fields.ts";
import type { DPXPageMetaModel } from "../page-meta-model.ts";
import type { ChosenRecord } from "./field-mapping.ts";
import { createField } from "./field-types.ts";
import type { DPXPageField } from "./page-field.ts";
import type { DPXPageReferenceField } from "./reference-field.ts";

/** The fields of one record, the header or a line, which find each other here. */
export abstract class FieldOwner<Data = unknown> extends CompositionMetaModel<Data> {
  abstract readonly objectName: string;
  /** The record that the fields are bound to. */
  abstract readonly record: BoundRecord;
  readonly #fields: DPXPageField[] = [];
  /** If two fields have the same name, the first one counts. */
  readonly #byName = new Map<string, DPXPageField>();
  #recordTypeId?: string | null;

  constructor(
    data: Data,
    readonly root: DPXPageMetaModel,
    parent: CompositionMetaModel = root,
  ) {
    super(data, parent);
  }

  /** The owner of the field that limits a lookup. */
  abstract contextOf(field: Pick<DPXPageReferenceField, "contextSource">): FieldOwner;

  /** The field whose value limits a lookup. */
  getLookupContextFieldInfo(fieldName: string, contextSource?: string): DPXPageField | undefined {
    return this.contextOf({ contextSource }).getFieldInfo(fieldName);
  }

  /** Fills other fields from the record that was chosen in a lookup. */
  abstract executeFieldMappings(field: DPXPageReferenceField, chosen: ChosenRecord): void;

  getFieldInfo(fieldName: string): DPXPageField | undefined {
    return this.#byName.get(fieldName);
  }

  /** Finds only fields that the page shows. */
  getFieldInfoFromName(fieldName: string): DPXPageField | undefined {
    const field = this.getFieldInfo(fieldName);
    return field?.isPlaced ? field : undefined;
  }

  /** As the object describes the field. */
  getFieldMetaInfoFromName(fieldName: string): TransactionField | undefined {
    return this.root.getFieldInfoFromName(this.objectName, fieldName);
  }

  getObjectName(): string {
    return this.objectName;
  }

  getRecordTypeField(): DPXPageField | undefined {
    return this.getFieldInfo(Constants.RECORD_TYPE_ID);
  }

  /** Fields that aren't in the layout, but decide which choices others offer. */
  getControllingPicklistFields(): DPXPageField[] {
    return this.#fields.filter((field) => !field.isPlaced && field.fieldName !== Constants.RECORD_TYPE_ID);
  }

  /** The field as the layout has it, or otherwise as the object describes it. */
  getControllingPicklistFieldDataFromName(fieldName: string): FieldRecord | undefined {
    return this.getFieldInfoFromName(fieldName)?.getFieldData() ?? this.getFieldMetaInfoFromName(fieldName);
  }

  getFieldLabel(field: FieldRecord): string {
    return this.root.getFieldLabel(this.objectName, field);
  }

  getPrecision(field: FieldRecord): number {
    return this.root.getPrecision(this.objectName, field);
  }

  getScale(field: FieldRecord): number {
    return this.root.getScale(this.objectName, field);
  }

  isFieldAccessible(field: FieldRecord): boolean {
    return this.root.isFieldAccessible(this.objectName, field);
  }

  isFieldRequired(field: FieldRecord): boolean {
    return this.root.isFieldRequired(this.objectName, field);
  }

  isFieldReadOnly(field: FieldRecord): boolean {
    return this.root.isFieldReadOnly(this.objectName, field);
  }

  getControllingPicklist(field: FieldRecord): string | undefined {
    return this.root.getControllingPicklist(this.objectName, field);
  }

  getPicklistValues(field: FieldRecord): Choice[] {
    return this.root.getPicklistValues(this.objectName, field);
  }

  getBindingHash(): ReturnType<BoundRecord["getBindingHash"]> {
    return this.record.getBindingHash();
  }

  setCurrentRecordType(recordTypeId?: string | null): void {
    this.#recordTypeId = recordTypeId;
  }

  /** The record type of the record that is shown, unless another one is named. */
  getCurrentRecordTypeInfo(recordTypeId = this.#recordTypeId): RecordType | undefined {
    return this.root.getCurrentRecordTypeInfo(recordTypeId, this.objectName);
  }

  override resolveDependencies(): void {
    for (const field of this.#fields) field.resolveDependencies();
  }

  addField(record: FieldRecord): DPXPageField {
    const field = createField(record, this);
    this.#fields.push(field);
    if (!this.#byName.has(field.fieldName)) this.#byName.set(field.fieldName, field);
    field.initialize();
    return field;
  }

  /** Adds the fields that no screen shows, but that decide which choices others offer. */
  protected addHiddenFields(shown: LayoutField[]): void {
    const names = new Set(shown.map(fieldNameOf));
    const controllers = shown.map((field) => this.getControllingPicklist(field));
    for (const name of new Set([Constants.RECORD_TYPE_ID, ...controllers])) {
      if (name && !names.has(name)) this.addField({ name });
    }
  }
}
