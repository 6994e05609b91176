/*
 * Turns the text of a query into the records that one person finds with it. The text is parsed,
 * the object is checked against the person's rights, and the selected names become paths; then
 * candidates are filtered, sorted and cut to the asked part. A query inside a condition takes the
 * same way through a function that the filter receives, so the same rights hold for it. Values are
 * read from the records only afterwards, by way of the paths.
 */
import { type FieldType, type OrderByClause, parseQuery, type Query } from "@jetstreamapp/soql-parser-js";
import type { Crm } from "#org/crm/crm";
import { type CrmObject, findObject } from "#org/crm/objects";
import type { CrmRecord } from "#org/crm/records";
import type { Value } from "#org/crm/values";
import { conditionOf } from "#org/query/condition";
import { createFilter, type Filter } from "#org/query/filter";
import { Path } from "#org/query/path";
import { Refusal } from "#org/refusal";

export interface Found {
  object: CrmObject;
  /** The fields that the query selects; none if it only counts. */
  fields: Path[];
  records: CrmRecord[];
}

/**
 * Where a query starts looking. If "among" is given, withDeleted has no effect.
 */
interface Range {
  withDeleted?: boolean;
  /** Looks only at these records, which the person can see. */
  among?: CrmRecord[];
}

/** Runs a query with the rights of the person who asks. */
export function runQuery(crm: Crm, text: string, range: Range = {}): Found {
  return select(crm, parse(text), range);
}

/** The values of the one field that a query inside a condition selects. */
function selectValues(crm: Crm, query: Query): Value[] {
  // The range of the outer query isn't passed on, so an inner query leaves out deleted records
  // even under withDeleted.
  const { fields, records } = select(crm, query);
  if (fields.length !== 1) throw refused("A query inside a condition selects one field");
  return records.map((record) => fields[0]!.read(record)).filter((value) => value !== null);
}

function parse(text: string): Query {
  try {
    return parseQuery(text);
  } catch (error) {
    const [firstLine = ""] = (error as Error).message.split("\n");
    // The first line of the parser's message and 200 characters of the query keep the refusal
    // short.
    throw refused(`${firstLine} in: ${text.slice(0, 200)}`);
  }
}

function select(crm: Crm, query: Query, { withDeleted = false, among }: Range = {}): Found {
  const { sObject = "", fields = [], where, orderBy, offset = 0, limit = Number.POSITIVE_INFINITY } = query;
  if (query.groupBy || query.having) throw refused("GROUP BY is unknown");
  const object = findObject(sObject);
  // An unknown object and a hidden one get the same words, so the answer doesn't reveal which it
  // is.
  if (!object || !crm.rights.knows(object.name)) {
    throw new Refusal(400, `There is no object ${sObject}, or you may not see it`, "INVALID_TYPE");
  }
  // COUNT() adds no path, so a query that only counts ends up with no fields but still with its
  // records.
  const paths = fields.flatMap((field) => (isCount(field) ? [] : new Path(crm, object, nameOf(field))));
  const scope = { crm, object, selectValues: (inner: Query) => selectValues(crm, inner) };
  const filter = where && createFilter(scope, conditionOf(where));
  const candidates = among ?? candidatesFor(filter?.narrow, crm, object.name, { withDeleted });
  // Narrowing finds records that may pass, so each is still tested. The result is a new array,
  // which can be sorted in place without touching the caller's "among".
  const found = [...candidates].filter((record) => filter?.test(record) ?? true);
  if (orderBy) sort(found, [orderBy].flat(), (name) => new Path(crm, object, name));
  // Cut after sorting: LIMIT 2 OFFSET 1 takes the second and third of the sorted rows.
  return { object, fields: paths, records: found.slice(offset, offset + limit) };
}

/** All records that may pass a filter, which an index can narrow down. */
function candidatesFor(
  narrow: Filter["narrow"],
  crm: Crm,
  object: string,
  range: { withDeleted: boolean },
): Iterable<CrmRecord> {
  if (!narrow) return crm.all(object, range);
  // A record can be found by several of the fields; the set keeps it from appearing twice.
  return new Set(narrow.flatMap(({ field, values }) => crm.whereAny(object, field, values, range)));
}

function isCount(field: FieldType): boolean {
  // COUNT with a parameter doesn't pass here and is then refused by nameOf.
  return field.type === "FieldFunctionExpression" && field.functionName === "COUNT" && field.parameters.length === 0;
}

function nameOf(field: FieldType): string {
  if (field.type === "Field") return field.field;
  if (field.type === "FieldRelationship") return [...field.relationships, field.field].join(".");
  throw refused("Only fields can be selected");
}

function sort(records: CrmRecord[], orderBy: OrderByClause[], pathOf: (name: string) => Path): void {
  const orders = orderBy.map((order) => {
    if (!("field" in order)) throw refused("Records are sorted by fields only");
    const path = pathOf(order.field);
    if (!path.field.sortable) throw refused(`Records can't be sorted by ${path.field.name}`);
    // Each key is read once before sorting, since a path may have to look up other records.
    const keys = new Map(records.map((record) => [record, sortKey(path.read(record))]));
    // Empty values come first unless the query says NULLS LAST. DESC doesn't turn this round.
    const nothing = order.nulls === "LAST" ? 1 : -1;
    const direction = order.order === "DESC" ? -1 : 1;
    return (a: CrmRecord, b: CrmRecord) => {
      const [one, other] = [keys.get(a)!, keys.get(b)!];
      if (one === other) return 0;
      if (one === null || other === null) return one === null ? nothing : -nothing;
      return one < other ? -direction : direction;
    };
  });
  // The first order that tells two records apart decides; later ones only break ties.
  records.sort((a, b) => orders.reduce((result, compare) => result || compare(a, b), 0));
}

function sortKey(value: Value): Value {
  // Without this, "Zebra" would come before "apple", as capitals have lower character codes.
  return typeof value === "string" ? value.toLowerCase() : value;
}

function refused(message: string): Refusal {
  return new Refusal(400, message);
}
