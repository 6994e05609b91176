/** Writes the fixed conditions of configured searches, such as "Order Status ne Canceled". */

import { NUMBER_TYPES, packageField } from "#lib/utils";
import { joined, type Sql, sql, sqlName } from "#lib/utils/sql";
import { compareWithDay, not, SIGNS } from "../dpxdeliveryoperations/lookup/criteria/sql.ts";
import type { SearchFieldRow } from "../dpxsearchutils/definition-format.ts";
import type { ObjectDescribe } from "../utils/meta-data/describes.ts";
import { isText, literally, matchesPattern, numberAsText } from "../utils/text-patterns.ts";
import { displayType, isOwnField, namedPathTo, whereField } from "./field-path.ts";
import { idMeantBy, valueMeantBy } from "./operand.ts";

/** Returns the SQL of a condition, or nothing if its operator is unknown. Fails if the condition can't be checked. */
export function criterionFor(row: SearchFieldRow, searched: Readonly<ObjectDescribe>): Sql | undefined {
  const operator = packageField(row, "Operator__c")!.toLowerCase();
  const write = OPERATORS[operator];
  if (!write) return undefined;
  const configured = packageField(row, "Operand__c") ?? "";
  const conditionFor = (operand: string) => write(readCriterion(row, operand, searched));
  const joint = LIST_JOINTS[operator];
  const listed = configured.split(/[,;]/).flatMap((item) => item.trim() || []);
  if (!joint || listed.length === 0) return conditionFor(configured);
  const conditions = listed.map((item) => sql`(${conditionFor(item)})`);
  return joined(conditions, joint);
}

/**
 * Operators that take several values, as in "Order Status notin Closed,Canceled". For "in", one of them has to match;
 * for "notin", none may.
 */
const LIST_JOINTS: Record<string, " OR " | " AND "> = { in: " OR ", notin: " AND " };

type Match = (column: Sql) => Sql;

interface Criterion {
  field: string;
  operand: string;
  isNumber: boolean;
  /** Whether a date and time is compared with a whole day. */
  isDay: boolean;
  where(matches: Match): Sql;
}

const OPERATORS: Record<string, (criterion: Criterion) => Sql> = {
  eq: (criterion) => criterion.where(equalTo(criterion)),
  ne: (criterion) => not(criterion.where(equalTo(criterion))),
  lt: (criterion) => compare(criterion, "<"),
  le: (criterion) => compare(criterion, "<="),
  gt: (criterion) => compare(criterion, ">"),
  ge: (criterion) => compare(criterion, ">="),
  isnull: ({ field }) => not(isFilled(field)),
  isnotnull: ({ field }) => isFilled(field),
  contains: (criterion) => match(criterion, "%", "%"),
  notcontain: (criterion) => (criterion.operand ? not(match(criterion, "%", "%")) : sql`0`),
  starts: (criterion) => match(criterion, "", "%"),
  in: (criterion) => criterion.where(listing(criterion)),
  notin: (criterion) => criterion.where((column) => sql`NOT (${listing(criterion)(column)})`),
};

function readCriterion(row: SearchFieldRow, configured: string, searched: Readonly<ObjectDescribe>): Criterion {
  const field = packageField(row, "Field_Name__c") ?? "";
  const type = displayType(row);
  if (!isOwnField(row, searched)) {
    const remedies = "fixing either permission, search configurations, or other types of errors";
    throw new Error(`${field} does not exist; this search can not be performed without ${remedies}`);
  }
  const id = idMeantBy(configured, field, searched);
  // other references are compared by the names of their records
  const path = id === undefined ? namedPathTo(row) : { lookups: [], field };
  const shape = SHAPES[id === undefined ? type : "id"] ?? ((column) => column);
  const operand = id ?? valueMeantBy(configured, type);
  return {
    field,
    operand,
    isNumber: NUMBER_TYPES.includes(type),
    isDay: type === "datetime" && /^\d{4}-\d\d-\d\d$/.test(operand),
    where: (matches) => whereField(path, (column) => matches(shape(column))),
  };
}

const asNumber: Match = (column) => sql`(IFNULL(NULLIF(${column}, ''), 0) + 0)`;

/** How columns of each type are read for comparisons, and what an empty field counts as. Whole numbers are stored as texts. */
const SHAPES: Record<string, Match> = {
  ...Object.fromEntries(NUMBER_TYPES.map((type) => [type, asNumber])),
  boolean: (column) => sql`IFNULL(NULLIF(${column}, ''), 'false') COLLATE NOCASE`,
  id: (column) => sql`NULLIF(${column}, '') COLLATE NOCASE`,
};

function equalTo(criterion: Criterion): Match {
  const { isNumber, isDay, operand } = criterion;
  return (column) => {
    if (isDay) return compareWithDay(column, "=", operand);
    return isNumber ? sql`${column} = ${numberIn(criterion)}` : isText(column, operand);
  };
}

/** An empty field is neither less nor greater than anything. */
function compare(criterion: Criterion, comparison: "<" | "<=" | ">" | ">="): Sql {
  const { isNumber, isDay, operand } = criterion;
  return criterion.where((column) => {
    const filled = sql`NULLIF(${column}, '') COLLATE NOCASE`;
    if (isDay) return compareWithDay(filled, comparison, operand);
    return sql`${filled} ${SIGNS[comparison]} ${isNumber ? numberIn(criterion) : operand}`;
  });
}

function numberIn({ field, operand }: Criterion): number {
  const number = operand.trim() ? Number(operand) : Number.NaN;
  if (!Number.isFinite(number)) throw new Error(`${field} is a number and can't be compared with "${operand}"`);
  return number;
}

function isFilled(field: string): Sql {
  return sql`MAIN.${sqlName(field)} <> ''`;
}

function match(criterion: Criterion, before: string, after: string): Sql {
  const pattern = `${before}${literally(criterion.operand)}${after}`;
  return criterion.where((column) => matchesPattern(textIn(criterion, column), pattern));
}

function textIn({ isNumber }: Criterion, column: Sql): Sql {
  return isNumber ? numberAsText(column) : column;
}

/** Finds the operand in a field with several values, separated by commas, or by semicolons if they are choices. */
function listing(criterion: Criterion): Match {
  return (column) => {
    const items = sql`(',' || REPLACE(${textIn(criterion, column)}, ';', ',') || ',')`;
    return sql`${equalTo(criterion)(column)} OR ${matchesPattern(items, `%,${literally(criterion.operand)},%`)}`;
  };
}
