import type { Definition, RowOf } from "./definition.ts";

export type Warranty = RowOf<"WARRANTYDEFINITION">;

/** The terms on which a line is priced. */
export interface Terms {
  /** The price books that the technician's settings name for the line's record type. */
  standard: PriceBooks;
  /** What was agreed with the customer. */
  agreed: AgreedTerms;
  /**
   * Whether the line has a warranty of its own. If so, no agreement applies, and the line keeps the discount that the
   * technician has typed.
   */
  hasOwnWarranty: boolean;
  /** The contract that says how hours are rounded, and how many are billed at least. */
  hours?: RowOf<"CONTRACT_DEFINITION">;
  warranty?: Warranty;
}

export interface PriceBooks {
  parts: RowOf<"LINEPARTPRICEBOOK" | "PARTSPRICING">[];
  labour: RowOf<"LINELABORPRICEBOOK" | "LABORPRICING">[];
}

/** What the contract of the work order, or of the line's serviced product, says about prices. Empty if there is no contract. */
export interface AgreedTerms {
  books: PriceBooks;
  specialParts: RowOf<"CONTRACT_SPECIALPARTSPRICING">[];
  partDiscounts: Partial<RowOf<"CONTRACT_PARTSDISCOUNT">>[];
  specialLabour: RowOf<"CONTRACT_SPECIALLABORPRICING">[];
  /** Missing if the contract says nothing about expenses. */
  expenses?: RowOf<"CONTRACT_EXPENSE">[];
  /** What the contract covers, in general and for certain types of products. */
  offering?: ServiceOffering;
  customCoverages?: (RowOf<"CONTRACT_CUSTOMCOVERAGE"> & { isCovered: boolean })[];
}

const NOTHING_AGREED: AgreedTerms = {
  books: { parts: [], labour: [] },
  specialParts: [],
  partDiscounts: [],
  specialLabour: [],
};

export type ServiceOffering = Partial<RowOf<"CONTRACT_SERVICEOFFERING">> & { isCovered: boolean };

/** Returns the terms of the work order as a whole. */
export function termsOfOrder(definition: Definition, recordType: unknown): Terms {
  const covered = <Row>(key: "CONTRACT_SERVICEOFFERING" | "CONTRACT_CUSTOMCOVERAGE", rows: Row[] = []) =>
    rows.map((row) => ({ ...row, isCovered: definition.value(key) === "COVERED" }));
  return {
    standard: {
      parts: partsBook(definition, "RECORDTYPEINFO_PARTS", recordType),
      labour: labourBook(definition, "RECORDTYPEINFO_LABOR", recordType),
    },
    agreed: {
      books: {
        parts: partsBook(definition, "RECORDTYPEINFO_PARTS_CONTRACT", recordType),
        labour: labourBook(definition, "RECORDTYPEINFO_LABOR_CONTRACT", recordType),
      },
      specialParts: definition.rows("CONTRACT_SPECIALPARTSPRICING") ?? [],
      partDiscounts: definition.rows("CONTRACT_PARTSDISCOUNT") ?? [],
      specialLabour: definition.rows("CONTRACT_SPECIALLABORPRICING") ?? [],
      expenses: definition.rows("CONTRACT_EXPENSE"),
      offering: covered("CONTRACT_SERVICEOFFERING", definition.rows("CONTRACT_SERVICEOFFERING"))[0],
      customCoverages: covered("CONTRACT_CUSTOMCOVERAGE", definition.rows("CONTRACT_CUSTOMCOVERAGE")),
    },
    hasOwnWarranty: false,
    hours: definition.rows("CONTRACT_DEFINITION")?.[0],
    warranty: definition.rows("WARRANTYDEFINITION")?.[0],
  };
}

/** Returns the terms of a line with a warranty of its own. The warranty itself may not be on the device. */
export function underOwnWarranty(terms: Terms, warranty?: Warranty): Terms {
  return { ...terms, agreed: NOTHING_AGREED, hasOwnWarranty: true, warranty };
}

/** Returns the terms of a serviced product's own contract, for one of the lines that belong to the product. */
export function termsOfServicedProduct(definition: Definition, lineId: unknown): AgreedTerms {
  const expenses = definition.rowsOfLine("LINEEXPENSEPRICING", lineId);
  return {
    books: {
      parts: definition.rowsOfLine("LINEPARTPRICEBOOK", lineId),
      labour: definition.rowsOfLine("LINELABORPRICEBOOK", lineId),
    },
    specialParts: definition.rowsOfLine("LINEPARTSPRICING", lineId),
    partDiscounts: definition.rowsOfLine("LINEPARTSDISCOUNTPRICING", lineId),
    specialLabour: definition.rowsOfLine("LINELABORPRICING", lineId),
    expenses: expenses.length > 0 ? expenses : undefined,
  };
}

function partsBook(
  definition: Definition,
  books: "RECORDTYPEINFO_PARTS" | "RECORDTYPEINFO_PARTS_CONTRACT",
  recordType: unknown,
) {
  const id = getPriceBookIdForRecordType(definition, books, recordType);
  return id ? (definition.rows("PARTSPRICING") ?? []).filter(({ Pricebook2Id }) => Pricebook2Id === id) : [];
}

function labourBook(
  definition: Definition,
  books: "RECORDTYPEINFO_LABOR" | "RECORDTYPEINFO_LABOR_CONTRACT",
  recordType: unknown,
) {
  const id = getPriceBookIdForRecordType(definition, books, recordType);
  return id ? (definition.rows("LABORPRICING") ?? []).filter(({ Price_Book__c }) => Price_Book__c === id) : [];
}

function getPriceBookIdForRecordType(
  definition: Definition,
  books: `RECORDTYPEINFO_${"PARTS" | "LABOR"}${"" | "_CONTRACT"}`,
  recordType: unknown,
): string | undefined {
  return definition.pairs(books).find(({ key }) => key === recordType)?.value;
}
