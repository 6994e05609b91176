import { BaseObject } from "#lib/api";
import { KLOR, packageField } from "#lib/utils";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import type {
  LookupAnswer,
  LookupColumn,
  LookupQuestion,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import { nameOf } from "../rules/record-names.ts";
import { storedValue } from "../values.ts";
import type { Pair } from "./binding.ts";
import type { DPXPageReferenceField } from "./reference-field.ts";

/** What the technician searches for. */
export interface Search
  extends Pick<LookupQuestion, "callType" | "filtersToQuery" | "userTrunk" | "searchOnlineRecord" | "grvtChecked"> {
  keyword?: string;
  /** "contains" if it is missing. */
  searchOperator?: LookupQuestion["SearchOperator"] | "";
  /** If false, finds only records that match the field's context, such as those of the chosen customer. */
  bOverrideRelatedLookup?: boolean;
}

export interface SearchCallback {
  /** Gets the answer, or why there is none. */
  handler(this: never, outcome: unknown): void;
  context?: unknown;
}

export interface ResultColumn {
  fieldLabel: string;
  fieldType?: string;
  fieldName: string;
  fieldSequence: number;
}

/** Searches for the records that a lookup field may refer to. */
export class DPXPageLookupModel extends BaseObject {
  /** The last answer, including the filters that the technician can switch on and off. A failed search leaves it in place. */
  __lookupData?: LookupAnswer;
  /** Whether the last search has failed. */
  hasFailed = false;
  #searches = 0;

  constructor(private readonly field: DPXPageReferenceField) {
    super();
  }

  /** Calls back once, unless another search has begun in the meantime. */
  async invoke(search: Search, { handler, context }: SearchCallback): Promise<void> {
    const { root } = this.field.owner;
    const number = ++this.#searches;
    let answer: LookupAnswer | undefined;
    let failure: unknown;
    try {
      const question = await this.#questionFor(search);
      const found = await request(root.getDeliveryEngine(), "DPXDELIVERY.GET_LOOKUPCONFIG", question);
      await root.describeObject(this.field.objectName);
      const mistake = search.bOverrideRelatedLookup === false ? this.#missingContext : undefined;
      answer = mistake ? { ...found, data: [], isFull: false, mistake } : found;
    } catch (reason) {
      failure = reason;
    }
    if (number !== this.#searches) return;
    this.hasFailed = !answer;
    this.__lookupData = answer ?? this.__lookupData;
    handler.call(context as never, answer ?? failure);
  }

  /** For a screen that closes or cancels its search: a late answer is ignored. */
  destroy(): void {
    this.#searches++;
  }

  /** In the configured order. */
  getResultFieldsInfo(): ResultColumn[] {
    const columns = this.#columns().map((column) => {
      const fieldName = packageField(column, "Field_Name__c")!;
      return {
        fieldLabel: this.field.getFieldLabelFromRelatedObject(fieldName),
        fieldType: this.field.getFieldTypeFromRelatedObject(fieldName),
        fieldName,
        fieldSequence: Number(packageField(column, "Sequence__c")), // the device may have it as a text
      };
    });
    return KLOR.sort(columns, "fieldSequence")!;
  }

  /** The rows found, by column name. A picklist column has the label; the name with "__m" has the stored value. */
  getResultData(): Record<string, unknown>[] {
    const labels = new Map<string, Map<string, string> | undefined>();
    const labelsOf = (name: string) => {
      if (!labels.has(name)) labels.set(name, this.#labelsOf(name));
      return labels.get(name);
    };
    const found = (this.__lookupData?.data ?? []).filter(({ FieldMap }) => FieldMap);
    return found.map(({ FieldMap }) => {
      const row: Record<string, unknown> = {};
      for (const { key, value } of FieldMap) {
        const label = labelsOf(key)?.get(String(value));
        row[key] = label ?? value;
        if (label !== undefined) row[`${key}__m`] = value;
      }
      return row;
    });
  }

  /** The column whose value the field shows for the chosen record. */
  getDefaultColumnName(): string {
    const [search] = this.__lookupData?.namesearchinfo.namedSearch ?? [];
    return packageField(search?.namedSearchHdr, "Default_Lookup_Column__c") || this.field.nameFieldName;
  }

  getNameColumnName(): string {
    return this.field.nameFieldName;
  }

  getNameColumnNameLabel(objectName: string, fieldName: string): string {
    return this.field.owner.root.getLabel(objectName, fieldName);
  }

  getLookupObjectName(): string {
    return this.field.objectName;
  }

  getReferenceMetaModel(): DPXPageReferenceField {
    return this.field;
  }

  async #questionFor(search: Search): Promise<LookupQuestion> {
    const { keyword, searchOperator, bOverrideRelatedLookup, ...others } = search;
    const { field } = this;
    const question: LookupQuestion = {
      ...others,
      KeyWord: keyword,
      SearchOperator: searchOperator || "contains",
      formFillFields: field.owner.root.getFieldMappings().getFieldList(field.fieldMappingId),
      ObjectName: field.objectName,
      LookupRecordId: field.namedSearchId,
      field,
    };
    if (bOverrideRelatedLookup !== false || !field.lookupContext) return question;
    const value = field.owner.contextOf(field).record.getHeldValue(field.lookupContext);
    const isByName = field.lookupQueryField === "Name" && typeof value === "object" && value;
    const context = isByName ? await nameOf(value as Pair) : storedValue(value);
    // while the other field is empty, the search finds only records without a value there
    return { ...question, LookupContext: context ?? "", LookupQueryField: field.lookupQueryField };
  }

  /** The field that limits the search, if its record has no such field: only what belongs to nobody would match. */
  get #missingContext(): string | undefined {
    const { lookupContext = "", owner } = this.field;
    return owner.contextOf(this.field).getFieldMetaInfoFromName(lookupContext) ? undefined : lookupContext;
  }

  #columns(): LookupColumn[] {
    const [search] = this.__lookupData?.namesearchinfo.namedSearch ?? [];
    const fields = search?.namedSearchDetails[0]?.fields ?? [];
    return fields.filter(
      (field) =>
        packageField(field, "Search_Object_Field_Type__c") === "Result" &&
        packageField(field, "Field_Name__c") !== "Id",
    );
  }

  #labelsOf(name: string): Map<string, string> | undefined {
    if (this.field.getFieldTypeFromRelatedObject(name) !== "picklist") return undefined;
    const choices = this.field.getPicklistValuesFromRelatedObject(name);
    return new Map(choices.map(({ value, label }) => [String(value), label]));
  }
}

KLOR.Package("com.tarvonel.client.dpxdelivery.engine").Class("DPXPageLookupModel", DPXPageLookupModel);
