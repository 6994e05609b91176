import { unwrapByName } from "#lib/utils";
import { unwrap, type WrappedValue, wrap } from "#modules/com.tarvonel.client.data/src/impl";
import {
  FieldUpdateRuleValidator,
  type FormulasRequest,
  type UpdatableFields,
} from "#modules/com.tarvonel.client.dpxbizrules/src/impl/field-update-rule-validator";
import { forFormulas, forStorage } from "#modules/com.tarvonel.client.dpxbizrules/src/impl/field-values";
import { formulasIn } from "#modules/com.tarvonel.client.dpxbizrules/src/impl/formula";
import type { FieldTypes, RuleSets, Verdicts } from "#modules/com.tarvonel.client.dpxbizrules/src/impl/rules";
import { computedInLines } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/page-data/computed-in-lines";
import type { DPXDeliveryData, TransactionRecord } from "#modules/com.tarvonel.client.offline.sal.model/src/impl";
import { hasRight } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/rights";
import { currentIdOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import { decimalsIn } from "../checklists/questions.ts";
import type { Describes } from "../layout-fields.ts";
import { isSameValue, storedValue } from "../values.ts";
import { fieldTypesOf } from "./rule-sets.ts";

/**
 * Why formulas run. If one fails on "load" or "save", nothing changes. In a "confirmed save" the technician has agreed that the
 * fields of broken formulas stay as they are. The same applies after a "change", when formulas that read the clock or count up
 * don't run again either, since they have already filled these records.
 */
export type Reason = "load" | "save" | "confirmed save" | "change";

export interface Computed {
  /** The fields that formulas fill. */
  fields: UpdatableFields;
  /** The header's values in these fields. */
  values: Record<string, unknown>;
  /** For each field, the ids of the lines in which a formula overwrites whatever is typed. */
  lines: Record<string, string[]>;
  hasChanged: boolean;
}

/** What formulas need of a page, which need not be open. Pages of other modules may say it in their own way. */
export interface ComputedPage {
  readonly objMetadataMap: Describes;
  getFieldUpdateRulesHash(): RuleSets;
  /** Returns false if nothing has changed. */
  applyFieldUpdateResults(
    values: TransactionRecord,
    response: TransactionRecord,
    fields: UpdatableFields,
    types: FieldTypes,
  ): unknown;
}

/** Runs the formulas of a page on its records. `computed` is missing if the page has no formulas, or if one has stopped the run. */
export function computeFields(
  page: ComputedPage,
  pageModel: Pick<DPXDeliveryData, "getRawValues">,
  reason: Reason,
  isKept?: FormulasRequest["isKept"],
): Verdicts & { computed?: Computed } {
  const { objMetadataMap: objects } = page;
  const rules = page.getFieldUpdateRulesHash();
  if (Object.values(rules).every((set) => set.rules.length === 0)) return { errors: [], warnings: [] };
  const data = pageModel.getRawValues();
  const types = fieldTypesOf(objects);
  const described = Object.entries(objects);
  const validator = FieldUpdateRuleValidator.create();
  const { response, errors, warnings } = validator.evaluateFieldUpdateRules({
    rules,
    data,
    fields: types,
    pageModel,
    recordTypeMaps: Object.fromEntries(described.map(([name, object]) => [name, object?.recordTypeInfos])),
    describeField: (objectName, fieldName) => {
      const field = objects[objectName]?.fields.find(({ name }) => name === fieldName);
      if (!field) return undefined;
      const { label, precision = 0, scale = 0 } = field;
      // the server rounds as well: without the decimals, every save would find a difference and send it again
      return { label: label ?? undefined, digits: precision - scale, decimals: decimalsIn(field) };
    },
    isKept,
    isRepeated: reason === "change",
  });
  const isStopped = warnings.length > 0 && (reason === "load" || reason === "save");
  if (errors.length > 0 || isStopped) return { errors, warnings };

  const fields = validator.getUpdatableFields();
  const { details, ...ofHeader } = fields;
  const hasChanged = page.applyFieldUpdateResults(data, response, fields, types) !== false;
  const values = Object.fromEntries(Object.keys(ofHeader).map((field) => [field, storedValue(data[field])]));
  // after a failure, any of the lines may still hold what was typed
  const lines = warnings.length > 0 ? {} : filledIn(computedInLines(data.details, details), completedFields(rules));
  return { errors, warnings, computed: { fields, values, lines, hasChanged } };
}

/** The fields whose formulas only round or complete what was typed. */
export function completedFields(rules: RuleSets): string[] {
  const formulas = Object.values(rules).flatMap(formulasIn);
  return formulas.filter(({ readsItself }) => readsItself).map(({ field }) => field);
}

function filledIn(ofLines: ReadonlyMap<TransactionRecord, object>, completed: string[]): Record<string, string[]> {
  const lines: Record<string, string[]> = {};
  for (const [{ Id }, fields] of ofLines) {
    if (!Id) continue;
    for (const field of Object.keys(fields).filter((name) => !completed.includes(name))) {
      lines[field] ??= [];
      lines[field].push(currentIdOf(Id));
    }
  }
  return lines;
}

/** Writes the results of formulas into a record and its lines. Returns whether anything has changed. */
export function writeResults(
  data: TransactionRecord,
  found: TransactionRecord,
  { details, ...ofHeader }: UpdatableFields,
  more: Pick<Places, "types" | "objects">,
): boolean {
  return write(data, found, { ofHeader, ofLines: computedInLines(data.details, details), ...more });
}

/** The fields that formulas fill, in the header and in each line, and what is needed to write them. */
interface Places {
  ofHeader: object;
  ofLines: ReadonlyMap<TransactionRecord, object>;
  types: FieldTypes;
  objects: Describes;
}

function write(data: TransactionRecord, found: TransactionRecord, places: Places): boolean {
  let hasChanged = update(data, found, places.ofHeader, places);
  for (const [key, { lines }] of Object.entries(found.details ?? {})) {
    for (const [index, line] of data.details![key]!.lines.entries()) {
      if (update(line, lines[index]!, places.ofLines.get(line)!, places)) hasChanged = true;
    }
  }
  return hasChanged;
}

/** Leaves a field alone if the result is the same value in another form, which a save would take for a change. */
function update(record: TransactionRecord, found: TransactionRecord, fields: object, places: Places): boolean {
  const { types, objects } = places;
  if (isLocked(record, objects)) return false;
  let hasChanged = false;
  for (const field of Object.keys(fields)) {
    const type = types[record.attributes?.type ?? ""]?.[field];
    // when the clocks go back, one hour occurs twice: a time that is only copied would jump from the second to the first
    if (type === "datetime" && found[field] === forFormulas(unwrap(record[field]), type)) continue;
    const result = forStorage(found[field], type);
    const { fieldvalue } = (record[field] ?? {}) as Partial<WrappedValue>;
    const held = fieldvalue ? [fieldvalue.key, fieldvalue.value, unwrapByName(record[field])] : [record[field]];
    if (held.some((value) => isSameValue(value, result, type))) continue;
    record[field] = fieldvalue ? wrap(field, result) : result;
    hasChanged = true;
  }
  return hasChanged;
}

/** Whether the record exists in the org, and the org accepts no changes to it from the technician. */
export function isLocked({ Id, attributes }: TransactionRecord, objects: Describes): boolean {
  return !hasRight("updateable", Id, objects[attributes?.type ?? ""]);
}
