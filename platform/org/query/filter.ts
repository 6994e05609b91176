import type { Condition as ParsedCondition, Query } from "@jetstreamapp/soql-parser-js";
import type { Crm } from "#org/crm/crm";
import { withCheck } from "#org/crm/ids";
import type { CrmObject } from "#org/crm/objects";
import type { CrmRecord } from "#org/crm/records";
import type { Value } from "#org/crm/values";
import type { Condition } from "#org/query/condition";
import { type Literal, readLiteral } from "#org/query/literal";
import { Path } from "#org/query/path";
import { Refusal } from "#org/refusal";

/** A condition that is ready to be asked. */
export interface Filter {
  test(record: CrmRecord): boolean;
  /** Where an index helps: one field with all its values that can fit. Whatever else fits is not missed. */
  narrow?: { field: string; values: Value[] }[];
}

export interface Scope {
  crm: Crm;
  object: CrmObject;
  /** Answers a query inside a condition. */
  selectValues(query: Query): Value[];
}

export function createFilter(scope: Scope, condition: Condition<ParsedCondition>): Filter {
  const create = (part: Condition<ParsedCondition>) => createFilter(scope, part);
  switch (condition.kind) {
    case "not": {
      const { test } = create(condition.part);
      return { test: (record) => !test(record) };
    }
    case "and": {
      const parts = condition.parts.map(create);
      return {
        test: (record) => parts.every((part) => part.test(record)),
        narrow: parts.find(({ narrow }) => narrow)?.narrow,
      };
    }
    case "or": {
      const parts = condition.parts.map(create);
      return {
        test: (record) => parts.some((part) => part.test(record)),
        narrow: parts.every(({ narrow }) => narrow) ? parts.flatMap(({ narrow }) => narrow!) : undefined,
      };
    }
    case "compare":
      return compare(scope, condition.leaf);
  }
}

function compare({ crm, object, selectValues }: Scope, leaf: ParsedCondition): Filter {
  if (!("field" in leaf)) throw new Refusal(400, "MALFORMED_QUERY", "Functions are unknown in conditions");
  const path = new Path(crm, object, leaf.field);
  const operator = leaf.operator.toUpperCase();
  const isId = path.field.type === "id" || path.field.type === "reference";
  const read = (record: CrmRecord) => comparable(path.read(record));

  if (operator === "IN" || operator === "NOT IN") {
    const found = "valueQuery" in leaf ? selectValues(leaf.valueQuery as Query) : listOf(leaf, path, crm);
    const values = found.map((value) => (isId && value ? wholeId(value) : value));
    const set = new Set(values.map(comparable));
    if (operator === "NOT IN") return { test: (record) => !set.has(read(record)) };
    return {
      test: (record) => set.has(read(record)),
      narrow: isId && path.isOwn ? [{ field: path.field.name, values }] : undefined,
    };
  }

  const literal = literalOf(leaf, path, crm);
  if (operator === "LIKE") {
    const pattern = likePattern("value" in literal ? String(literal.value ?? "") : "");
    return { test: (record) => pattern.test(String(path.read(record) ?? "")) };
  }
  if (isId && "value" in literal && literal.value) literal.value = wholeId(literal.value);
  return {
    test: comparison(operator, literal, read),
    narrow:
      operator === "=" && isId && path.isOwn && "value" in literal
        ? [{ field: path.field.name, values: [literal.value] }]
        : undefined,
  };
}

/** Nothing is neither greater nor less than anything. */
function comparison(operator: string, literal: Literal, read: (record: CrmRecord) => Value): Filter["test"] {
  const [from, until] = "value" in literal ? [comparable(literal.value), undefined] : [literal.from, literal.until];
  const fits = (value: Value) =>
    until === undefined ? value === from : value !== null && value >= from! && value < until;
  const isBefore = (value: Value) => value !== null && from !== null && value < from;
  switch (operator) {
    case "=":
      return (record) => fits(read(record));
    case "!=":
    case "<>":
      return (record) => !fits(read(record));
    case "<":
      return (record) => isBefore(read(record));
    case "<=":
      return (record) => isBefore(read(record)) || (from !== null && fits(read(record)));
  }
  const isAfter = (value: Value) => value !== null && from !== null && !isBefore(value) && !fits(value);
  switch (operator) {
    case ">":
      return (record) => isAfter(read(record));
    case ">=":
      return (record) => isAfter(read(record)) || (from !== null && fits(read(record)));
    default:
      throw new Refusal(400, "MALFORMED_QUERY", `The operator ${operator} is unknown`);
  }
}

/** Texts are equal whatever their letter case, and an empty one is nothing. */
function comparable(value: Value): Value {
  return typeof value === "string" ? value.toLowerCase() || null : value;
}

function wholeId(id: Value): Value {
  return typeof id === "string" && id.length === 15 ? withCheck(id) : id;
}

function listOf(leaf: ParsedCondition, path: Path, crm: Crm): Value[] {
  const { value, literalType } = leaf as { value: string[]; literalType: string | string[] };
  return value.map((text, at) => {
    const literal = readLiteral(path.field, text, [literalType].flat()[at] ?? [literalType].flat()[0]!, crm.zone);
    if ("value" in literal) return literal.value;
    throw new Refusal(400, "MALFORMED_QUERY", `${path.field.name} can't be compared with a list of days`);
  });
}

function literalOf(leaf: ParsedCondition, path: Path, crm: Crm): Literal {
  const { value, literalType } = leaf as { value: string; literalType: string };
  return readLiteral(path.field, value, literalType, crm.zone);
}

/** "%pump_" finds every text that ends in "pump" and one more character. */
function likePattern(text: string): RegExp {
  const [, open, inner, close] = /^(%*)(.*?)((?<!\\)%+)?$/s.exec(text)!;
  const source = inner!.replace(
    /\\([%_])|([%_])|[.*+?^${}()|[\]\\]/g,
    (character, escaped?: string, joker?: string) => {
      if (escaped) return escaped;
      if (joker) return joker === "%" ? ".*" : ".";
      return `\\${character}`;
    },
  );
  return new RegExp(`${open ? "" : "^"}${source}${close ? "" : "$"}`, "is");
}
