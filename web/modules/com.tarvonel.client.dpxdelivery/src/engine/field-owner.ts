import { CompositionMetaModel } from "#modules/com.tarvonel.client.dpxconsole/src/api";
import type { LayoutField, RecordType } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import { Constants } from "../constants.ts";
import type { BoundRecord } from "./bound-record.ts";
import type { ChosenRecord } from "./field-mapping.ts";
import { createField } from "./field-types.ts";
import { type FieldRecord, fieldNameOf } from "./layout-fields.ts";
import type { DPXPageField } from "./page-field.ts";
import type { DPXPageMetaModel } from "./page-meta-model.ts";
import type { DPXPageReferenceField } from "./reference-field.ts";

/** Whose fields they are: the header, or the lines of a section. The fields of one record find each other here. */
export abstract class FieldOwner<Data = unknown> extends CompositionMetaModel<Data> {
  abstract readonly objectName: string;
  /** The record that the fields are bound to. */
  abstract readonly record: BoundRecord;
  readonly #fields: DPXPageField[] = [];
  /** Where a name stands twice, the first one counts. */
  readonly #byName = new Map<string, DPXPageField>();
  #recordTypeId?: string | null;

  constructor(
    data: Data,
    readonly root: DPXPageMetaModel,
    parent: CompositionMetaModel = root,
  ) {
    super(data, parent);
  }

  /** Where the value stands that limits a lookup. */
  abstract contextOf(field: DPXPageReferenceField): FieldOwner;

  /** Fills other fields from the record that was chosen in a lookup. */
  abstract executeFieldMappings(field: DPXPageReferenceField, chosen: ChosenRecord): void;

  getFieldInfo(fieldName: string): DPXPageField | undefined {
    return this.#byName.get(fieldName);
  }

  /** By field name. */
  getBindingHash(): ReturnType<BoundRecord["getBindingHash"]> {
    return this.record.getBindingHash();
  }

  setCurrentRecordType(recordTypeId?: string | null): void {
    this.#recordTypeId = recordTypeId;
  }

  getCurrentRecordTypeInfo(): RecordType | undefined {
    return this.root.getCurrentRecordTypeInfo(this.#recordTypeId, this.objectName);
  }

  override resolveDependencies(): void {
    for (const field of this.#fields) field.resolveDependencies();
  }

  addField(record: FieldRecord): DPXPageField {
    const field = createField(record, this);
    this.#fields.push(field);
    if (!this.#byName.has(field.fieldName)) this.#byName.set(field.fieldName, field);
    return field;
  }

  /** Adds the fields that decide what others offer, though no screen shows them. */
  protected addHiddenFields(shown: LayoutField[]): void {
    const names = new Set(shown.map(fieldNameOf));
    const controllers = shown.map((field) => {
      const { dependentPicklist, controllerName } = this.root.getFieldInfo(this.objectName, field) ?? {};
      return dependentPicklist && controllerName;
    });
    for (const name of new Set([Constants.RECORD_TYPE_ID, ...controllers])) {
      if (name && !names.has(name)) this.addField({ name });
    }
  }
}
