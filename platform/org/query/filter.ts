/*
 * Turns a condition tree into a function that tests records, along with a hint about which ids to
 * look up first. The tree is walked recursively; each comparison is prepared once, with its
 * literals read and its subquery run, so that testing a record only reads the field and compares.
 * The hint may let through too many records but must not miss one that passes.
 */
import type { Condition as ParsedCondition, Query } from "@jetstreamapp/soql-parser-js";
import type { Crm } from "#org/crm/crm";
import { withCheck } from "#org/crm/ids";
import type { CrmObject } from "#org/crm/objects";
import type { CrmRecord } from "#org/crm/records";
import type { Value } from "#org/crm/values";
import { comparable, comparison } from "#org/query/comparison";
import type { Condition } from "#org/query/condition";
import { readLiteral } from "#org/query/literal";
import { Path } from "#org/query/path";
import { Refusal } from "#org/refusal";

/** A condition that is ready to be applied to records. */
export interface Filter {
  test(record: CrmRecord): boolean;
  /** Every record that passes has one of these values in one of these fields, so an index can find them quickly. */
  narrow?: { field: string; values: Value[] }[];
}

interface Scope {
  crm: Crm;
  object: CrmObject;
  /** Runs a query inside a condition. */
  selectValues(query: Query): Value[];
}

export function createFilter(scope: Scope, condition: Condition<ParsedCondition>): Filter {
  const create = (part: Condition<ParsedCondition>) => createFilter(scope, part);
  switch (condition.kind) {
    case "not": {
      // The hint is dropped, since the records that pass here are just those its values may leave
      // out.
      const { test } = create(condition.part);
      return { test: (record) => !test(record) };
    }
    case "and": {
      const parts = condition.parts.map(create);
      // One part's hint is enough, as a record has to pass that part too; the test still checks
      // the others.
      return {
        test: (record) => parts.every((part) => part.test(record)),
        narrow: parts.find(({ narrow }) => narrow)?.narrow,
      };
    }
    case "or": {
      const parts = condition.parts.map(create);
      // A single part without a hint spoils it for all: with `Id = x OR Name = y`, looking up x
      // alone would miss records named y.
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
  if (!("field" in leaf)) throw new Refusal(400, "Functions are unknown in conditions");
  const path = new Path(crm, object, leaf.field);
  if (!path.field.filterable) throw new Refusal(400, `${path.field.name} is too long to be looked at in a condition`);
  const operator = leaf.operator.toUpperCase();
  const isId = path.field.type === "id" || path.field.type === "reference";

  if (operator === "IN" || operator === "NOT IN") {
    const found = "valueQuery" in leaf ? selectValues(leaf.valueQuery as Query) : listOf(leaf, path, crm);
    const values = found.map((value) => (isId && value ? wholeId(value) : value));
    const set = new Set(values.map(comparable));
    // An empty field passes unless the list holds an empty value, since both compare as null.
    if (operator === "NOT IN") return { test: (record) => !set.has(comparable(path.read(record))) };
    return {
      test: (record) => set.has(comparable(path.read(record))),
      narrow: isId && path.isOwn ? [{ field: path.field.name, values }] : undefined,
    };
  }

  if (operator === "INCLUDES" || operator === "EXCLUDES") {
    const wanted = listOf(leaf, path, crm).map((value) => choicesIn(value));
    const includes = (record: CrmRecord) => {
      const chosen = choicesIn(path.read(record));
      // One entry of the list is enough, but all its choices must be chosen: `('A;B', 'C')` takes
      // a record with A;C because of C, but not one with only A.
      return wanted.some((choices) => choices.every((choice) => chosen.includes(choice)));
    };
    return { test: (record) => includes(record) === (operator === "INCLUDES") };
  }

  if (operator === "LIKE" && path.field.type === "multipicklist") {
    throw new Refusal(400, `${path.field.name} holds several choices and can't be compared with a pattern`);
  }
  const literal = readLiteral(path.field, leaf.value as string, leaf.literalType as string, crm.zone);
  if (isId && "value" in literal) literal.value = wholeId(literal.value);
  const fits = comparison(operator, literal);
  return {
    test: (record) => fits(path.read(record)),
    narrow:
      operator === "=" && isId && path.isOwn && "value" in literal
        ? [{ field: path.field.name, values: [literal.value] }]
        : undefined,
  };
}

function choicesIn(value: Value): string[] {
  return String(comparable(value) ?? "").split(";");
}

/**
 * Records hold ids of 18 characters, so 001000000000002 becomes 001000000000002AAA before it is
 * compared. The check characters also keep apart ids that differ only in letter case, which
 * comparisons ignore.
 */
function wholeId(id: Value): Value {
  return typeof id === "string" && id.length === 15 ? withCheck(id) : id;
}

function listOf(leaf: ParsedCondition, path: Path, crm: Crm): Value[] {
  const { value, literalType } = leaf as { value: string[]; literalType: string | string[] };
  return value.map((text, at) => {
    // One type may stand for the whole list; entries without a type of their own take the first.
    const literal = readLiteral(path.field, text, [literalType].flat()[at] ?? [literalType].flat()[0]!, crm.zone);
    if ("value" in literal) return literal.value;
    throw new Refusal(400, `${path.field.name} can't be compared with a list of days`);
  });
}
