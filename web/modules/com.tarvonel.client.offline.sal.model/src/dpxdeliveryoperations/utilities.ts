import { BaseObject } from "#lib/api";
import { isTrue, KLOR } from "#lib/utils";
import { sqlLiteral } from "#lib/utils/sql-literal";
import type { Ask } from "#modules/com.tarvonel.client.mvc/src/api";
import { type Bubble, listOf, type PageDataSet } from "../impl/page-data.ts";
import type { ObjectDescribe } from "../utils/meta-data/describes.ts";
import { queryLiteral } from "../utils/query-literal.ts";
import { type LayoutDescribe, processDescribeResult } from "./describes/describe-processing.ts";
import { textOfValue } from "./lookup/criteria/placeholders.ts";
import type { LookupField, LookupFilter, LookupQuestion, ValueSource } from "./lookup.ts";

type Question = Ask<"DPXDELIVERY.ADD_RECORDS">;

interface NewLines {
  request: Question;
  /** One line, from which all are made. */
  data: PageDataSet[];
  objectInfo: Pick<ObjectDescribe, "fields">;
  optionalNewIds?: string[] | null;
  onSuccess(lines: PageDataSet[]): void;
}

/** A value of the record, as criteria name it: "[KLOR.CURRENTRECORD.City__c]". */
const RELATED_VALUE = /\[KLOR\.(CURRENTRECORD(?:HEADER)?)\.([^\]]*)\]/g;
/** How each language writes texts, and quotes within them. */
const LANGUAGES = {
  SQL: { literal: sqlLiteral, text: "'[^']*'" },
  SOQL: { literal: queryLiteral, text: String.raw`'(?:\\.|[^'\\])*'` },
};

/** Helps other modules' own operations to read describes, to add lines, and to fill in the criteria of lookups. */
export class Utilities extends BaseObject {
  /** Completes the describe in place. */
  static processDescribeResult(describeResult: ObjectDescribe, describeLayoutResult?: LayoutDescribe | null): void {
    Object.assign(describeResult, processDescribeResult(describeResult, describeLayoutResult ?? undefined));
  }

  /** Adds lines to an open transaction: one, or one for each record that was chosen in a lookup. */
  static addRecords_processData({ request, data, objectInfo, optionalNewIds, onSuccess }: NewLines): void {
    const [first] = data;
    const filled = listOf<Bubble>(first?.bubbleInfo).map(({ fieldapiname }) => fieldapiname);
    for (const { name, dataType } of objectInfo.fields) {
      if (dataType !== "boolean" || filled.includes(name) || first!.sobjectinfo[name]) continue;
      Utilities.addRecord_mergeFieldToRecordTemplate(first!, { apiName: name, key: "false", value: "false" });
    }
    const lines = Utilities.addRecord_doMultiAdd(request, data, optionalNewIds);
    request.data.addNewDetailRecords(lines, request.alias, () => onSuccess(lines));
  }

  static addRecord_doMultiAdd(request: Question, template: PageDataSet[], newIds?: string[] | null): PageDataSet[] {
    const { multiAddFieldApiName: apiName = "", multiAddFieldRecordIds, multiAddFieldRecordValues } = request;
    if (!multiAddFieldRecordIds?.length) return template;
    return multiAddFieldRecordIds.map((key, index) => {
      const line = KLOR.cloneObject(template[0]!);
      if (newIds) line.sobjectinfo["Id"] = newIds[index];
      const value = multiAddFieldRecordValues?.[index];
      return Utilities.addRecord_mergeFieldToRecordTemplate(line, { apiName, key, value });
    });
  }

  static addRecord_mergeFieldToRecordTemplate(
    line: PageDataSet,
    { apiName: fieldapiname, key, value }: { apiName: string; key: unknown; value: unknown },
  ): PageDataSet {
    const others = listOf<Bubble>(line.bubbleInfo).filter((field) => field.fieldapiname !== fieldapiname);
    line.bubbleInfo = [...others, { fieldapiname, fieldvalue: { key, value } }];
    return line;
  }

  /** Fills in the values of the lookup field's record. Whatever they contain, each stays a single value. */
  static replaceLiteralsWithValue(
    criteria: string | undefined,
    field: LookupField,
    addQuotes = false,
    language: keyof typeof LANGUAGES = "SQL",
  ): string | undefined {
    const { literal, text: quoted } = LANGUAGES[language];
    const isQuoting = addQuotes && !/'\[KLOR\.CURRENTRECORD/.test(criteria ?? "");
    const textOf = (source: string, name: string) =>
      textOfValue(field.getDataBinding()?.getRelatedBindingValue(name, source as ValueSource));
    const inQuotes = (_found: string, source: string, name: string) => literal(textOf(source, name)).slice(1, -1);
    const places = new RegExp(`${quoted}|${RELATED_VALUE.source}`, "g");
    return criteria?.replace(places, (found, source?: string, name = "") => {
      if (!source) return found.replace(RELATED_VALUE, inQuotes);
      const text = textOf(source, name);
      return !isQuoting && /^-?\d+(\.\d+)?$/.test(text) ? text : literal(text);
    });
  }

  /** The device stores booleans as texts. */
  static replaceBoolToString(criteria?: string): string | undefined {
    return criteria?.replace(/'[^']*'|=(true|false)/g, (found, word?: string) => (word ? `='${word}'` : found));
  }

  /** Leaves only the filters that apply in the definition, with the technician's stock filled in. */
  static extractDefWithFiltersToQuery<Definition extends { advFilters: LookupFilter[] }>(
    { filtersToQuery, userTrunk }: LookupQuestion,
    definition: Definition,
  ): Definition {
    definition.advFilters = listOf<LookupFilter>(definition.advFilters).filter(({ key, defaultOn }) =>
      filtersToQuery ? filtersToQuery.includes(key) : isTrue(defaultOn),
    );
    for (const filter of definition.advFilters) {
      filter.filterCriteria = filter.filterCriteria?.replaceAll("KLOR.USERTRUNK", userTrunk ?? "");
    }
    return definition;
  }
}

KLOR.Package("com.tarvonel.client.dpxdelivery.operationutils").Class("Utilities", Utilities);
