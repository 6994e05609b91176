/*
 * Works out which price books apply to a page's lines and reads the prices in them. Books come
 * from the profile's settings or from a contract, and both are described to snippets as pairs of a
 * record type's id and a book's id. The ids returned by `standardBooks` are what the caller passes
 * on to `readPrices`.
 */
import type { Sql } from "#lib/utils/sql";
import type { SqlValue } from "#lib/utils/sql-literal";
import type { PricingEntry } from "./pricing-definition.ts";
import { BOOKS, type Book, isBookOf, type Profile, RECORD_TYPES } from "./profile.ts";
import { orgSql, select } from "./read.ts";
import { type Selected, selections } from "./selections.ts";

/** Ids of price books. */
export interface PriceBooks {
  parts: string[];
  labour: string[];
}

/** The products and kinds of work whose prices are needed. */
export interface Wanted {
  /**
   * May contain null for a line without a product, which matches no price.
   */
  parts: SqlValue[];
  activities: SqlValue[];
}

/** The price books that the settings name, but only those that a line needs. */
export function standardBooks(
  { settings, recordTypes, namesBooks, books }: Profile,
  { parts, activities }: Wanted,
): PriceBooks & { entries: PricingEntry[] } {
  // Without a setting or a wanted line, both entries are missing. Otherwise both are present, even
  // if one is empty: with parts but no activities, RECORDTYPEINFO_LABOR has no pairs.
  if (!namesBooks || parts.length + activities.length === 0) return { entries: [], parts: [], labour: [] };
  const partsBooks = parts.length > 0 ? books.parts : [];
  const labourBooks = activities.length > 0 ? books.labour : [];
  // A book that both settings name gives two pairs, one for each record type, while its id is
  // returned once.
  const byRecordType = (found: Book[], named: Record<string, string>) =>
    found.flatMap((book) =>
      Object.entries(named)
        .filter(([, setting]) => isBookOf(settings.get(setting), book))
        .map(([recordType]) => ({ key: recordTypes.get(recordType), value: book.Id })),
    );
  return {
    entries: [
      { key: "RECORDTYPEINFO_PARTS", valueMap: byRecordType(partsBooks, BOOKS.parts) },
      { key: "RECORDTYPEINFO_LABOR", valueMap: byRecordType(labourBooks, BOOKS.labour) },
    ],
    parts: partsBooks.map(({ Id }) => Id),
    labour: labourBooks.map(({ Id }) => Id),
  };
}

/** A contract's own price books apply to all record types. */
export function contractBookEntries({ recordTypes }: Profile, { parts, labour }: PriceBooks): PricingEntry[] {
  const forAll = (value: string) => RECORD_TYPES.map((name) => ({ key: recordTypes.get(name), value }));
  // One entry is made for each book, so keys stay unique only because a contract has at most one
  // book of each kind.
  return [
    ...parts.map((book) => ({ key: "RECORDTYPEINFO_PARTS_CONTRACT" as const, valueMap: forAll(book) })),
    ...labour.map((book) => ({ key: "RECORDTYPEINFO_LABOR_CONTRACT" as const, valueMap: forAll(book) })),
  ];
}

/**
 * Doesn't remove duplicates between calls; the caller must leave out books that it has already
 * read.
 */
export async function readPrices(
  books: PriceBooks,
  { parts, activities }: Wanted,
  currency: string | undefined,
): Promise<{ parts: Selected<"partsPrice">[]; labour: Selected<"labourPrice">[] }> {
  const [partsPrices, labourPrices] = await Promise.all([
    select(selections.partsPrice, isPartIn(books.parts, parts), currency),
    select(selections.labourPrice, isLabourIn(books.labour, activities), currency),
  ]);
  return { parts: partsPrices, labour: labourPrices };
}

/** The conditions for prices of these products or kinds of work in one of the price books. */
export function isPartIn(books: string[], parts: SqlValue[]): Sql | undefined {
  return orgSql`Pricebook2Id IN (${books}) AND Product2Id IN (${parts})`;
}

/**
 * Labour is matched by kind of work here. Prices of labour by product come through `isPartIn`
 * instead, since the caller adds those products to the parts.
 */
export function isLabourIn(books: string[], activities: SqlValue[]): Sql | undefined {
  return orgSql`ZAVAZ__Price_Book__c IN (${books}) AND ZAVAZ__Activity_Type__c IN (${activities})`;
}
