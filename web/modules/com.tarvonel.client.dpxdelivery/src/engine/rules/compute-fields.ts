import { unwrapByName } from "#lib/utils";
import { unwrap, type WrappedValue, wrap } from "#modules/com.tarvonel.client.data/src/impl";
import {
  FieldUpdateRuleValidator,
  type FormulasRequest,
  type UpdatableFields,
} from "#modules/com.tarvonel.client.dpxbizrules/src/impl/field-update-rule-validator";
import { forFormulas, forStorage } from "#modules/com.tarvonel.client.dpxbizrules/src/impl/field-values";
import { formulasIn } from "#modules/com.tarvonel.client.dpxbizrules/src/impl/formula";
import type { FieldTypes, Verdicts } from "#modules/com.tarvonel.client.dpxbizrules/src/impl/rules";
import type { PageDescription } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import { computedInLines } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/page-data/computed-in-lines";
import type { DPXDeliveryData, TransactionRecord } from "#modules/com.tarvonel.client.offline.sal.model/src/impl";
import { hasRight } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/rights";
import { currentIdOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import { decimalsIn } from "../checklists/questions.ts";
import { isSameValue, storedValue } from "../values.ts";
import { type Describes, fieldTypesOf, isFormula, ruleSets } from "./rule-sets.ts";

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

/**
 * Runs the formulas of a page on its records. The page need not be open. `computed` is missing if the page has no formulas, or
 * if one has stopped the run.
 */
export function computeFields(
  page: PageDescription,
  objects: Describes,
  pageModel: Pick<DPXDeliveryData, "getRawValues">,
  reason: Reason,
  isKept?: FormulasRequest["isKept"],
): Verdicts & { computed?: Computed } {
  const rules = ruleSets(page, isFormula);
  if (Object.values(rules).every((set) => set.rules.length === 0)) return { errors: [], warnings: [] };
  const data = pageModel.getRawValues();
  const types = fieldTypesOf(objects);
  const described = Object.entries(objects);
  const validator = new FieldUpdateRuleValidator();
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
  const ofLines = computedInLines(data.details, details);
  const hasChanged = write(data, response, { ofHeader, ofLines, types, objects });
  const values = Object.fromEntries(Object.keys(ofHeader).map((field) => [field, storedValue(data[field])]));
  // after a failure, any of the lines may still hold what was typed
  const lines = warnings.length > 0 ? {} : filledIn(ofLines, completedFields(page));
  return { errors, warnings, computed: { fields, values, lines, hasChanged } };
}

/** The fields whose formulas only round or complete what was typed. */
export function completedFields(page: PageDescription): string[] {
  const formulas = Object.values(ruleSets(page, isFormula)).flatMap(formulasIn);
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

/** The fields that formulas fill, in the header and in each line, and what is needed to write them. */
interface Places {
  ofHeader: object;
  ofLines: ReadonlyMap<TransactionRecord, object>;
  types: FieldTypes;
  objects: Describes;
}

/** Returns whether anything has changed. */
export function write(data: TransactionRecord, found: TransactionRecord, places: Places): boolean {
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
