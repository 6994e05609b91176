import { DatetimeUtil } from "#lib/datetimeutils";
import { KLOR } from "#lib/utils";
import { Facade, hasConnection, NO_DELAY } from "../../nativeservice.ts";
import { getNameField } from "../../utils/meta-data/object-maps.ts";
import { refusalIn } from "../../utils/refusal-in.ts";
import { currentIdOf } from "../../utils/sync-data/open-records.ts";
import type { DescribedField } from "../../utils.ts";
import { logger } from "../logger.ts";
import type { LookupQuestion } from "../lookup.ts";
import type { Criteria } from "./criteria/criteria.ts";
import { toServerText } from "./criteria/server-text.ts";
import type { Filters } from "./filters.ts";
import { type FoundRow, relatedNameColumn } from "./found-records.ts";
import type { NamedSearch, SearchField } from "./named-search.ts";

interface Reply {
  records?: FoundRow[] | null;
  message?: string | null;
}

/** Finds records that are not on the device. Returns nothing without a connection, and after any failure. */
export async function searchServer(
  question: LookupQuestion,
  search: NamedSearch,
  filters: Filters,
): Promise<FoundRow[] | undefined> {
  try {
    if (!(await hasConnection(NO_DELAY))) return undefined;
    noteFilters(filters);
    const lookupRequest = await requestFor(question, search, filters);
    const { data } = await Facade.createHTTPRequest().execute<Reply>({
      url: `/services/apexrest/${KLOR.OrgNamespace}/klor/rest/DPXDeliveryServiceIntf/getLookupData/9.0/`,
      method: "POST",
      data: { lookupRequest },
    });
    if (typeof data !== "object") throw "This network may want the technician to log in first.";
    const refusal = refusalIn(data);
    if (refusal) throw refusal;
    if (data.message) logger().error(data.message);
    return (data.records ?? []).map((row) => toStoredRow(row, search.brought));
  } catch (reason) {
    logger().error(`The server was not searched: ${reason}`);
    return undefined;
  }
}

/** Converts times and booleans to the device's own form: screens show them, and a choice copies them to other fields. */
function toStoredRow(row: FoundRow, brought: readonly SearchField[]): FoundRow {
  const stored = { ...row };
  for (const { field } of brought) {
    const value = row[field.name];
    if (field.type === "boolean") stored[field.name] = String(value);
    if (field.type === "datetime" && value) stored[field.name] = DatetimeUtil.convertDatetimeForSave(String(value));
    const column = relatedNameColumn(field.name);
    const source = [column, field.relationshipName ?? ""].find((name) => name in row);
    if (source) stored[column] = nameIn(row[source], field);
  }
  return stored;
}

/**
 * Returns the name of a referenced record. The server sends it either on its own or inside a record, as in query
 * results. There is no name if the record is hidden from the technician.
 */
function nameIn(referred: unknown, field: DescribedField): unknown {
  if (typeof referred !== "object" || !referred) return referred;
  const record = referred as FoundRow;
  return record[nameBehind(field)] ?? record["Name"];
}

/** Logs the filters as the office has written them. The values that replace the placeholders may be personal data. */
function noteFilters({ preFilter, switchedOn }: Filters): void {
  for (const { criteria, filterName, filterCriteria } of switchedOn) {
    if (criteria) logger().info(`Online Advanced filter name: ${filterName} - ${filterCriteria}`);
  }
  if (preFilter?.criteria) logger().info(`Online Pre filter criteria: ${preFilter.filterCriteria}`);
}

async function requestFor(question: LookupQuestion, search: NamedSearch, filters: Filters): Promise<object> {
  const { ObjectName, KeyWord, SearchOperator = "contains", LookupContext, LookupQueryField } = question;
  const { defaultColumn, limit, brought, searched } = search;
  const { preFilter, switchedOn, placeholders } = filters;
  const textOf = (criteria: Criteria | undefined, objectName: string) =>
    criteria ? toServerText(criteria, objectName, placeholders) : "";
  const advFilters = switchedOn.map(async ({ criteria, ...filter }) => ({
    ...filter,
    filterCriteria: await textOf(criteria, filter.filterObject),
    allowOverride: filter.allowOverride === "true",
    defaultOn: filter.defaultOn === "true",
  }));
  return {
    KeyWord: KeyWord ?? "",
    Operator: SearchOperator,
    ContextValue: typeof LookupContext === "string" ? currentIdOf(LookupContext) : LookupContext,
    ContextMatchField: LookupQueryField,
    LookupDef: {
      key: ObjectName,
      objectName: ObjectName,
      advFilters: await Promise.all(advFilters),
      lookupDefDetail: {
        bubbleFields: [],
        defaultLookupColumn: defaultColumn,
        numberOfRecs: limit,
        queryColumns: [...new Set(["Id", getNameField(ObjectName), ...brought.map(({ field }) => field.name)])].join(
          ", ",
        ),
        preFilterCriteria: await textOf(preFilter?.criteria, ObjectName),
        displayFields: brought.map(describe),
        searchFields: searched.map((search) => ({ ...describe(search), refObjectNameField: nameBehind(search.field) })),
      },
    },
  };
}

/** If a field may refer to several objects, the server calls the name field "Name", whatever the object. */
function nameBehind({ referenceTo }: DescribedField): string {
  return referenceTo?.length === 1 ? getNameField(referenceTo[0]!) : "Name";
}

function describe({ field, field_relationship_name, field_type }: SearchField): object {
  return {
    apiName: field.name,
    fieldRelationshipName: field_relationship_name,
    dataType: field_type || field.type?.toUpperCase(),
  };
}
