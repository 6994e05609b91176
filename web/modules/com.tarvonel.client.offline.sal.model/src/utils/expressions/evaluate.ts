import { Answer, escapeMarkup, KLOR, type Outcome, unwrapByName } from "#lib/utils";
import { sql } from "#lib/utils/sql";
import { DataRecord } from "#modules/com.tarvonel.client.data/src/impl";
import { combine, dayIn, isComparable, placesIn } from "#modules/com.tarvonel.client.runtime/src/jsee";
import { officeMistake } from "#toolkit/core/office-mistakes";
import type { Row } from "../../tables.ts";
import { readFromJSCache, registerJSCache, writeToJSCache } from "../cache/memory-cache.ts";
import { inWords } from "../data/in-words.ts";
import { getRecord } from "../data/reading/read-record.ts";
import { type DescribedField, fieldNamed, type RecordTypeInfo, shareDescribe } from "../meta-data/describes.ts";
import { getRecordTypeNameFromId } from "../meta-data/object-maps.ts";
import { getProcess } from "../meta-data/processes.ts";
import { logger, readOrRetry } from "../query.ts";
import { type Condition, comparisonFor } from "./condition.ts";
import { byNumber } from "./numbered-conditions.ts";

/** An offline record, or any object of field values. */
type Data = DataRecord | Record<string, unknown>;

export interface EvaluateRequest {
  expressionId?: string | null;
  /** The unique id of a process, whose expression is then used. */
  processId?: string;
  data?: Data | Data[] | null;
  /** Read in place of `data`. */
  recordId?: string | null;
  /** Returns verdicts with messages, instead of true or false. */
  returnMessage?: boolean;
  /** One verdict for each record; a single one for all if the expression doesn't exist. */
  onSuccess?(verdicts: Verdict[]): void;
  onError?(reason: unknown): void;
}

export type Verdict = boolean | Reasoned;

export interface Reasoned {
  result: boolean;
  message?: string | null;
  /**
   * The conditions can't be checked until the office changes them. `result` is then no answer, only what those go on with who
   * must decide all the same.
   */
  isUncheckable?: true;
  /** The conditions couldn't be read. `result` is no answer, either. */
  isUnread?: true;
}

/** An expression with its conditions has one row for each of them. Without any, it has one row with empty conditions. */
type ExpressionRow = Row<"SFExpression"> & { [Column in keyof Condition]: Condition[Column] | null };

const CACHE = "Expressions";

class MissingExpression extends Error {}

/** Tells whether records meet a configured expression. */
export function evaluate(request: EvaluateRequest): Outcome<Verdict[]> {
  return Answer.of(inWords(judge(request))).tell(request);
}

export function loadExpressionIntoCache(request: {
  expressionId: string;
  onSuccess?(): void;
  onError?(reason: unknown): void;
}): void {
  Answer.of(loadExpression(request.expressionId)).tell(request, () => []);
}

async function judge(request: EvaluateRequest): Promise<Verdict[]> {
  const { recordId, processId, returnMessage } = request;
  const expressionId = request.expressionId || (processId && (await getProcess({ processId }))[0]?.expression_id);
  const isOpen = !expressionId && Boolean(processId);
  const data = recordId && !isOpen ? await getRecord({ Id: recordId }) : request.data;
  const records = Array.isArray(data) ? data : [data ?? {}];
  if (records.length === 0) return [];
  if (isOpen) return records.map(() => (returnMessage ? { result: true } : true));
  if (!expressionId) logger().error("Expression evaluate with no expressionId or valid processId failed");

  try {
    const objectName = (records[0] as DataRecord).attributes?.type ?? "";
    const { fields, recordTypeInfos } = await shareDescribe(objectName);
    const rows = spellFields(await loadExpression(expressionId || ""), fields);
    const meets = checkOf(rows);
    const results = records.map((record) => meets(valuesOf(record, rows, recordTypeInfos)));
    if (!returnMessage) return results;
    const { error_message: message } = rows[0]!;
    const mistake = mistakeIn(rows, fields);
    const reason: Omit<Reasoned, "result"> = mistake
      ? { message: complaintAbout(mistake, message), isUncheckable: true }
      : { message };
    return results.map((result) => ({ result, ...reason }));
  } catch (reason) {
    logger().error(`evaluateExpressions Failed to find Expression: ${expressionId}; ${reason}`);
    if (!returnMessage) return [true];
    if (!(reason instanceof MissingExpression)) return [{ result: false, isUnread: true }];
    return [{ result: false, message: complaintAbout(expressionId || "", null), isUncheckable: true }];
  }
}

async function loadExpression(expressionId: string): Promise<ExpressionRow[]> {
  registerJSCache(CACHE, 15);
  const known = readFromJSCache<ExpressionRow[]>(CACHE, expressionId);
  if (known) return known;
  const rows = await readOrRetry<ExpressionRow>({
    query: sql`SELECT SFExpression.*, sequence, nullif(source_field_name, '') AS source_field_name, field_type, operator, value
      FROM SFExpression
      LEFT JOIN SFExpressionComponent ON SFExpressionComponent.expression_id = SFExpression.expression_id
      WHERE SFExpression.expression_id = ${expressionId}
      ORDER BY CAST(sequence AS INTEGER), SFExpressionComponent.rowid`,
  });
  if (rows.length === 0) throw new MissingExpression(`No expressions found in DB for ${expressionId}`);
  writeToJSCache(CACHE, expressionId, rows);
  return rows;
}

/** Spells the names of fields as their object does. */
function spellFields(rows: ExpressionRow[], fields: readonly DescribedField[]): ExpressionRow[] {
  return rows.map((row) => {
    const known = fieldNamed(fields, row.source_field_name);
    return known ? { ...row, source_field_name: known.name } : row;
  });
}

/**
 * The values that conditions compare: texts as they are shown, other records by their names, and the record type by its
 * name in the configuration.
 */
function valuesOf(
  record: Data,
  conditions: readonly ExpressionRow[],
  recordTypes: readonly RecordTypeInfo[],
): Record<string, unknown> {
  const values: Record<string, unknown> = {};
  for (const { source_field_name: field } of conditions) {
    if (field && hasField(record, field)) values[field] = unwrapByName(record[field]);
  }
  const type = values["RecordTypeId"];
  const id = recordTypes.find(({ name }) => name === type)?.recordTypeId ?? type;
  if (id) values["RecordTypeId"] = getRecordTypeNameFromId(String(id)) ?? id;
  return values;
}

function hasField(record: Data, field: string): boolean {
  return record instanceof DataRecord ? record.getFieldDef(field)?.name === field : field in record;
}

/** Prepares the conditions once for all records. */
function checkOf(rows: readonly ExpressionRow[]): (values: Record<string, unknown>) => boolean {
  const conditions = conditionsIn(rows);
  const comparisons = conditions.map(comparisonFor);
  const days = conditions.filter(({ field_type }) => field_type?.toLowerCase() === "date");
  return (values) => {
    for (const { source_field_name: field } of days) values[field] = dayIn(values[field]);
    const results = KLOR.executeExpressions(comparisons, values).map((result) => result === true);
    try {
      return results.length > 0 && join(results, rows);
    } catch (error) {
      const source = "offline.sal.model.getExpressions";
      KLOR.getLoggingService()
        .getLogger(source)
        .error(`EXPR:${rows[0]!.advance_expression} can't be understood: ${error}`);
      return false;
    }
  };
}

function conditionsIn(rows: readonly ExpressionRow[]): Condition[] {
  return rows.filter(({ operator }) => operator) as Condition[];
}

/** Nothing if all conditions must be met. */
function logicOf(rows: readonly ExpressionRow[]): string {
  const logic = rows[0]!.advance_expression?.trim() ?? "";
  return logic === "1" ? "" : logic;
}

/** The logic names the conditions by their places in the order of their numbers. */
function join(results: readonly boolean[], rows: readonly ExpressionRow[]): boolean {
  const logic = logicOf(rows);
  if (!logic) return results.every(Boolean);
  const groups = byNumber(conditionsIn(rows).map(({ sequence }, at) => ({ sequence, isMet: results[at] })));
  return combine(
    logic,
    groups.map((group) => group.every(({ isMet }) => isMet)),
  );
}

/**
 * What the office has to change before anybody can check the conditions: a field that technicians may not see, a comparison that
 * doesn't exist, the logic, or an expression without any conditions.
 */
function mistakeIn(rows: readonly ExpressionRow[], fields: readonly DescribedField[]): string | undefined {
  const conditions = conditionsIn(rows);
  const { expression_id } = rows[0]!;
  if (conditions.length === 0) return expression_id;
  const groups = byNumber(conditions);
  const logic = logicOf(rows);
  const places = placesIn(logic);
  const counting = logic ? groups.filter((_, index) => places.includes(index + 1)).flat() : conditions;
  const wrong = counting.filter(
    (condition) => !fieldNamed(fields, condition.source_field_name) || !isComparable(comparisonFor(condition)),
  );
  if (wrong.length > 0) {
    return wrong.map(({ source_field_name: field, operator }) => `${field ?? expression_id} ${operator}`).join(", ");
  }
  try {
    join([], rows);
    return places.every((place) => groups[place - 1]) ? undefined : logic;
  } catch {
    return logic;
  }
}

/** The message alone might be false. */
function complaintAbout(mistake: string, message: string | null): string {
  return officeMistake("conditions", [message, `(${escapeMarkup(mistake)})`].filter(Boolean).join(" "));
}
