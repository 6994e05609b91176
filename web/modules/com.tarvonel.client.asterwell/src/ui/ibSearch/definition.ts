import { DatetimeUtil } from "#lib/datetimeutils";
import type { SearchField } from "#modules/com.tarvonel.client.asterwell.offline.model/src/configuration/explorer-configuration";
import { ask } from "#modules/com.tarvonel.client.asterwell.offline.model/src/event-bus";
import type { InstalledBaseQuestion } from "#modules/com.tarvonel.client.asterwell.offline.model/src/requests";
import { typeOf } from "#modules/com.tarvonel.client.asterwell.offline.model/src/search/machine-field";
import { keyOf } from "#modules/com.tarvonel.client.asterwell.offline.model/src/search/machine-search";
import { isOfUser } from "#modules/com.tarvonel.client.asterwell.offline.model/src/search/prefilter";
import { explorerSync } from "#modules/com.tarvonel.client.asterwell.offline.model/src/sync-service";
import { yesOrNo } from "#modules/com.tarvonel.client.asterwell.ui.components/src/found-records";
import { NAMES } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxsearchdeliveryoperations/field-path";
import type { Column } from "#toolkit/toolkit";
import type { Root as Metamodel } from "../../metamodel/root.ts";

/** The office's machine search, without the fields that this device can't search. */
export interface Definition
  extends Pick<
    InstalledBaseQuestion,
    "displayConfig" | "searchFilter" | "orderConfig" | "referenceFilter" | "advancedExpression"
  > {
  columns: Column[];
}

/** Wide enough to tell names apart. A phone shows two such columns, and scrolls to the others. */
const NARROWEST = 160;
/** Wide enough for a date and time in one line. */
const MOMENT = 208;

/** Shows dates and times in the technician's format. The search returns them as they are stored. */
const RENDERERS: Record<string, Column["renderer"]> = {
  boolean: yesOrNo,
  date: (day) => day && DatetimeUtil.getFormattedDatetime(String(day), DatetimeUtil.getDefaultDateFormat()),
  datetime: (time) => time && DatetimeUtil.getFormattedDatetime(String(time).replace(/\u00a0+/, " ")),
};

export async function readDefinition({ advanceSearch, advancedExpression }: Metamodel): Promise<Definition> {
  const [tables = [], names] = await Promise.all([
    explorerSync().getObjectName(),
    ask("ASTERWELL.FETCH_CUSTOM_FIELD_NAME", { kConfigDict: advanceSearch }),
  ]);
  const labelOf = ({ objectName, fieldName }: SearchField) =>
    names.find(({ object_api_name, api_name }) => object_api_name === objectName && api_name === fieldName)?.label;
  const stored = new Set(tables.map(({ name }) => name));
  const usable = advanceSearch.flatMap((field) => {
    // the machine itself names its user, so no other record is needed
    if (field.lookupFieldAPIName && isOfUser(field)) return field;
    return labelOf(field) === undefined ? [] : (onDevice(field, stored) ?? []);
  });
  const uses = (use: SearchField["fieldType"]) =>
    usable.filter(({ expressionType, fieldType }) => expressionType === "SRCH_Object_Fields" && fieldType === use);
  const displayConfig = uses("Result").sort((a, b) => Number(a.sequence) - Number(b.sequence));
  return {
    displayConfig,
    searchFilter: uses("Search"),
    orderConfig: uses("OrderBy"),
    referenceFilter: usable.filter(({ expressionType }) => expressionType === "SRCH_Object_Prefilter_Criteria"),
    advancedExpression,
    columns: displayConfig.map((field, at) => {
      const key = keyOf(field, at);
      const minWidth = typeOf(field) === "datetime" ? MOMENT : NARROWEST;
      return { text: labelOf(field) || key, dataIndex: key, minWidth, renderer: RENDERERS[typeOf(field)] };
    }),
  };
}

/**
 * Undefined if the field belongs to records that the device doesn't have. For a reference to such records, their names may
 * still be on the device.
 */
function onDevice(field: SearchField, stored: ReadonlySet<string>): SearchField | undefined {
  const { lookupFieldAPIName, objectName2, relatedObjectName } = field;
  if (lookupFieldAPIName && objectName2 && !stored.has(objectName2)) return undefined;
  const isNamedElsewhere = typeOf(field) === "reference" && relatedObjectName && !stored.has(relatedObjectName);
  return isNamedElsewhere ? { ...field, relatedObjectName: NAMES, fKeyNameField: "Name" } : field;
}
