import { KLOR } from "#lib/utils";
import type { Choice, ValueSource } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import { MetaData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { type DPXPageModelBinding, DPXPageModelReferenceBinding, type Pair } from "./binding.ts";
import { DPXPageLookupModel } from "./lookup-model.ts";
import { DPXPageField } from "./page-field.ts";

/** A field that refers to another record, which is looked up. */
export class DPXPageReferenceField extends DPXPageField {
  #lookupModel?: DPXPageLookupModel;

  /** The object whose records are searched. */
  get objectName(): string {
    return this.layout("Related_Object_Name__c") ?? "";
  }

  get nameFieldName(): string {
    return this.layout("Related_Object_Name_Field__c") || MetaData.getNameField(this.objectName);
  }

  /** The configured search. */
  get namedSearchId(): string | undefined {
    return this.layout("Named_Search__c") || undefined;
  }

  /** The mapping that fills other fields from the chosen record. */
  get fieldMappingId(): string | undefined {
    return this.layout("Field_Mapping__c") || undefined;
  }

  /** The field whose value limits the search. The technician may switch that off if the layout allows it. */
  get lookupContext(): string | undefined {
    return this.layout("Lookup_Context__c") || undefined;
  }

  get lookupQueryField(): string | undefined {
    return this.layout("Lookup_Query_Field__c") || undefined;
  }

  get bOverrideRelatedLookup(): boolean {
    return Boolean(this.layout("Override_Related_Lookup__c"));
  }

  /** "CURRENT_RECORD" or "PARENT_RECORD", for lines. */
  get contextSource(): string | undefined {
    return this.layout("Context_Source_Object__c") || undefined;
  }

  get lookupContextFieldInfo(): DPXPageField | undefined {
    return this.lookupContext
      ? this.owner.getLookupContextFieldInfo(this.lookupContext, this.contextSource)
      : undefined;
  }

  /** The office's setting for all lookups. */
  get autoResolveLookup(): boolean | "" | undefined {
    return this.owner.root.getDeliveryEngine().getSettings().getSetting("SET001", "bool");
  }

  get enableRecentItems(): boolean | "" | undefined {
    return this.owner.root.getDeliveryEngine().getSettings().getSetting("SET003", "bool");
  }

  getRelatedObjectLabel(): string {
    return this.owner.root.getObjectLabel(this.objectName);
  }

  getRelatedObjectPluralLabel(): string {
    return this.owner.root.getObjectPluralLabel(this.objectName);
  }

  getFieldLabelFromRelatedObject(fieldName: string): string {
    return this.owner.root.getLabel(this.objectName, fieldName);
  }

  getFieldTypeFromRelatedObject(fieldName: string): string | undefined {
    return this.owner.root.getFieldType(this.objectName, fieldName);
  }

  getPicklistValuesFromRelatedObject(fieldName: string): Choice[] {
    return this.owner.root.getPicklistValuesFromFieldName(this.objectName, fieldName);
  }

  /** Returns the model with the last search, or with `isNew` a fresh one. */
  getLookupModel(isNew = false): DPXPageLookupModel {
    if (isNew) this.#lookupModel = undefined;
    this.#lookupModel ??= DPXPageLookupModel.create(this);
    return this.#lookupModel;
  }

  __lacksRelated(fieldName: string, source: ValueSource): boolean {
    const contextSource = source === "CURRENTRECORDHEADER" ? "PARENT_RECORD" : "CURRENT_RECORD";
    return this.owner.contextOf({ contextSource }).getFieldMetaInfoFromName(fieldName) === undefined;
  }

  override display(pair: Pair): unknown {
    return pair.value;
  }

  protected override makeBinding(): DPXPageModelBinding {
    return DPXPageModelReferenceBinding.create(this.owner.record, this.fieldName);
  }
}

KLOR.Package("com.tarvonel.client.dpxdelivery.engine").Class("DPXPageReferenceField", DPXPageReferenceField);
