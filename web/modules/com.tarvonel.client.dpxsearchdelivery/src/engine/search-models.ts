/**
 * The configured searches, in the form that screens read: the objects that each search covers, and the fields that it shows.
 */
import { BaseObject } from "#lib/api";
import { KLOR, packageField } from "#lib/utils";
import type {
  SearchDefinition,
  SearchEntry,
  SearchedObject,
  SearchFieldRow,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxsearchutils";
import { choicesOf } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxsearchutils/choices";
import { fieldKey } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxsearchutils/field-key";
import type { DeliveryEngineImpl } from "./delivery-engine.ts";

export class DPXSearchMetaModel extends BaseObject {
  readonly searchInfo: DPXSearchProcessMetaModel[];
  readonly defaultSearchOperator: string;

  constructor(
    readonly parent: DeliveryEngineImpl,
    readonly data: SearchDefinition,
  ) {
    super();
    this.searchInfo = data.lstSearchInfo.map((entry) => DPXSearchProcessMetaModel.create(this, entry));
    this.defaultSearchOperator = data.stringMap.find(({ key }) => key === "SEARCH_OPERATOR")?.value ?? "Contains";
  }

  getSearchInfoFor(processObjectId: string): DPXSearchProcessMetaModel | null {
    return this.searchInfo.find((search) => search.processObjectId === processObjectId) ?? null;
  }
}

export class DPXSearchProcessMetaModel extends BaseObject {
  readonly name: string;
  readonly description: string;
  readonly processId: string;
  readonly isDefault: boolean | string;
  /** The id by which screens and requests name the search. */
  readonly processObjectId: string;
  readonly searchDetails: DPXSearchDetailMetaModel[];
  /** Screens store the technician's search term here. */
  keyWord?: string;

  constructor(
    readonly parent: DPXSearchMetaModel,
    readonly data: SearchEntry,
  ) {
    super();
    const { searchDef, searchDetails } = data;
    this.name = packageField(searchDef, "Name__c") ?? "";
    this.description = packageField(searchDef, "Description__c") ?? "";
    this.processId = packageField(searchDef, "ProcessID__c") ?? "";
    this.isDefault = packageField(searchDef, "IsDefault__c") ?? false;
    this.processObjectId = searchDef.Id;
    this.searchDetails = searchDetails
      .map((object) => DPXSearchDetailMetaModel.create(this, object))
      .sort((a, b) => a.objectDisplaySequence - b.objectDisplaySequence);
  }
}

export class DPXSearchDetailMetaModel extends BaseObject {
  readonly targetObjectName: string;
  /** Screens may add to this text. */
  targetObjectLabel: string;
  readonly objectDisplaySequence: number;
  readonly fields: DPXSearchDetailFieldMetaModel[];
  /** The id by which requests and answers name the searched object. */
  readonly detailObjectId: string;
  /** Screens store here whether the technician has folded the results. */
  collapsed?: boolean;

  constructor(
    readonly parent: DPXSearchProcessMetaModel,
    readonly data: SearchedObject,
  ) {
    super();
    const { objectDetails, objectLable, fields } = data;
    this.targetObjectName = packageField(objectDetails, "Target_Object_Name__c") ?? "";
    this.targetObjectLabel = objectLable;
    this.objectDisplaySequence = Number(packageField(objectDetails, "Sequence__c") ?? 0);
    this.fields = fields
      .map((row) => DPXSearchDetailFieldMetaModel.create(this, row))
      .sort((a, b) => a.sequence - b.sequence);
    this.detailObjectId = objectDetails.Id;
  }
}

export class DPXSearchDetailFieldMetaModel extends BaseObject {
  readonly fieldName: string;
  readonly displayType: string;
  readonly sequence: number;
  readonly fieldLabel: string | null;
  /** The object that owns the field, and the searched object's lookup that leads to it. */
  readonly parentName: string;
  readonly parentReferenceName: string;

  constructor(
    readonly parent: DPXSearchDetailMetaModel,
    readonly data: SearchFieldRow,
  ) {
    super();
    this.fieldName = packageField(data, "Field_Name__c") ?? "";
    this.displayType = packageField(data, "Display_Type__c") ?? "";
    this.sequence = Number(packageField(data, "Sequence__c") ?? 0);
    this.fieldLabel = parent.data.fieldsLable.find(({ value1 }) => value1 === data.Id)?.value ?? null;
    this.parentName = packageField(data, "Object_Name2__c") ?? "";
    this.parentReferenceName = packageField(data, "Lookup_Field_API_Name__c") ?? "";
  }

  getId(): string {
    return this.data.Id;
  }

  /** The name under which answers contain the field's value. */
  getFullFieldName(): string {
    return fieldKey(this);
  }

  /** Whether this is the field that names the object's records. */
  isNameField(): boolean {
    return this.getFullFieldName() === this.parent.data.objectDetails.objectNameField;
  }

  /** The text that the technician reads for a stored choice. Other values are returned as they are. */
  labelOf(value: string): string {
    const choices = choicesOf(this.data);
    const labels = value.split(";").map((each) => choices.find((choice) => choice.value === each)?.label ?? each);
    return labels.join(";");
  }

  getObjectApiName(): string {
    return this.parent.targetObjectName;
  }

  getReferenceFieldObjectApiName(): string | undefined {
    return packageField(this.data, "Object_Name__c");
  }
}

const engine = KLOR.Package("com.tarvonel.client.dpxsearchdelivery.engine");
engine.Class("DPXSearchMetaModel", DPXSearchMetaModel);
engine.Class("DPXSearchProcessMetaModel", DPXSearchProcessMetaModel);
engine.Class("DPXSearchDetailMetaModel", DPXSearchDetailMetaModel);
engine.Class("DPXSearchDetailFieldMetaModel", DPXSearchDetailFieldMetaModel);
