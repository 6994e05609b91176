import { batchesOf } from "./batches.ts";

/** The number of ids that fit into the address of a query. */
const IDS = 200;

/** A text in the CRM's query language. */
export function queryLiteral(text: string): string {
  return `'${text.replace(/[\\']/g, "\\$&")}'`;
}

/** The pattern with which LIKE finds a text anywhere. Every character of the text stands for itself. */
export function containing(text: string): string {
  return `'%${text.replace(/[\\'%_]/g, "\\$&")}%'`;
}

/** Conditions that together find all records whose field holds one of the values. */
export function conditionsFor(field: string, values: readonly string[]): string[] {
  return batchesOf(values, IDS).map((batch) => `${field} IN (${batch.map(queryLiteral)})`);
}
