/*
 * Builds the pricing entries that say which warranty, contract and agreed prices apply to the
 * products serviced on a work order. The products are read first, and the work ends there if none
 * has a warranty or contract. Otherwise the order's lines are assigned to their products and the
 * products are grouped by contract, before definitions, prices and warranties are read side by
 * side. Entries for contracts, prices and warranties pair a record with the ids of the lines it
 * applies to, whereas the two entitlement marks are keyed by the serviced product.
 */
import { packageField } from "#lib/utils";
import type { Sql } from "#lib/utils/sql";
import { allIdsOf, currentIdOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import { findBooks } from "./coverage.ts";
import { isLabourIn, isPartIn, type PriceBooks, type Wanted } from "./price-books.ts";
import type { PricedOrder } from "./priced-order.ts";
import type { PricingEntry } from "./pricing-definition.ts";
import type { Profile } from "./profile.ts";
import { inForce, logger, orgSql, read, select } from "./read.ts";
import { type Selection, selections } from "./selections.ts";

declare module "#lib/utils" {
  interface PackageFields {
    Product_Warranty__c: string | null;
    Service_Maintenance_Contract__c: string | null;
  }
}

/** The line of a product that the technician services, with the product's warranty and contract. */
interface ServicedProduct {
  Id: string;
  warranty?: string | null;
  contract?: string | null;
  /**
   * Used if the order itself has no currency. Missing where the org has no such column.
   */
  CurrencyIsoCode?: string | null;
}

/** Returns the ids of the work order's lines that belong to these serviced products. */
type LinesOf = (products: ServicedProduct[]) => string[];

interface CoveringContract {
  id: string;
  /**
   * If empty, `select` doesn't filter the prices by currency.
   */
  currency?: string;
  /** The ids of the lines that belong to the covered products. */
  lines: string[];
}

/** The coverage of each serviced product, for snippets that price line by line. Empty if no product is covered. */
export async function coverServicedProducts(
  order: PricedOrder,
  profile: Profile,
  wanted: Wanted,
): Promise<PricingEntry[]> {
  const products = await readServicedProducts(order, profile);
  if (products.length === 0) logger().info(`${order.ids[0]} doesnt contain any PSlines`);
  if (!products.some(({ contract, warranty }) => contract || warranty)) return [];
  // Contracts and warranties both need the lines, so these are read before the parallel part.
  const linesOf = await readLines(order, products);
  const contracts = contractsOf(products, order.currency, linesOf);
  const [definitions, prices, warranties] = await Promise.all([
    readDefinitions(order, products, contracts, profile),
    readAgreedPrices(contracts, wanted),
    readWarranties(products, linesOf),
  ]);
  return [...markEntitled(products), ...prices.special, ...definitions, ...prices.books, ...warranties];
}

async function readServicedProducts(
  { ids, deleted }: PricedOrder,
  { recordTypes }: Profile,
): Promise<ServicedProduct[]> {
  // The table holds other kinds of lines as well. Without the id of this record type the serviced
  // products can't be told from them, so none are returned.
  const recordType = recordTypes.get("Products Serviced");
  if (!recordType) return [];
  // all columns, since some orgs have none for the currency, or hide the others from technicians
  const lines = await read<Pick<ServicedProduct, "Id" | "CurrencyIsoCode">>(
    orgSql`SELECT * FROM ZAVAZ__Service_Order_Line__c
      WHERE RecordTypeId = ${recordType} AND ZAVAZ__Service_Order__c IN (${ids})`,
  );
  // The device may still hold lines that count as deleted for this order. They are compared by
  // their current ids, since a row may have been read under an older one.
  const left = lines.filter(({ Id }) => !deleted.includes(currentIdOf(Id)));
  return left.map((line) => ({
    ...line,
    warranty: packageField(line, "Product_Warranty__c"),
    contract: packageField(line, "Service_Maintenance_Contract__c"),
  }));
}

/** Reads the lines of each product. The values on the page take precedence, since it may contain unsaved lines. */
async function readLines({ ids, owners }: PricedOrder, products: ServicedProduct[]): Promise<LinesOf> {
  const saved = await read<{ Id: string; product: string }>(
    orgSql`SELECT Id, ZAVAZ__Work_Detail__c AS product FROM ZAVAZ__Service_Order_Line__c
      WHERE ZAVAZ__Work_Detail__c IN (${products.map(({ Id }) => Id)})
      AND ZAVAZ__Service_Order__c IN (${ids})`,
  );
  const known = saved.map(({ Id, product }) => [currentIdOf(Id), currentIdOf(product)] as const);
  // For a line in both lists the later pair wins: if L1 is saved under P1 and the page has it
  // under P2, the map keeps L1 under P2.
  const lines = [...new Map([...known, ...owners])];
  // a page that was open during a sync still has the device's own ids for its new lines
  return (asked) =>
    asked.flatMap(({ Id }) =>
      lines.filter(([, product]) => product === currentIdOf(Id)).flatMap(([line]) => allIdsOf(line)),
    );
}

function contractsOf(products: ServicedProduct[], currency: string | undefined, linesOf: LinesOf): CoveringContract[] {
  // `|| []` drops products without a contract, and the set keeps a contract once, however many
  // products name it.
  const ids = new Set(products.flatMap(({ contract }) => contract || []));
  return Array.from(ids, (id) => {
    const covered = products.filter(({ contract }) => contract === id);
    // Without a currency of the order, the last covered product decides: EUR followed by USD gives
    // USD. If the last one has none, the currency stays empty, even if an earlier product has one.
    return { id, currency: currency || covered.at(-1)?.CurrencyIsoCode || "", lines: linesOf(covered) };
  });
}

/** If a product has a contract, its warranty doesn't count here. */
function markEntitled(products: ServicedProduct[]): PricingEntry[] {
  for (const { Id, contract, warranty } of products) {
    if (contract) logger().info(`${Id} is entitled by ServiceContract`);
    else if (warranty) logger().info(`${Id} has Warranty`);
  }
  const mark = (isEntitled: (product: ServicedProduct) => unknown) =>
    products.flatMap((product) => {
      const value = isEntitled(product) ? ("true" as const) : ("false" as const);
      // The mark is repeated for each id the product is known by, so that a lookup by an older id
      // finds it, too.
      return allIdsOf(product.Id).map((key) => ({ key, value }));
    });
  // A product with both a contract and a warranty is "false" in the first entry and "true" in the
  // second. With a warranty alone it is the other way round.
  return [
    { key: "LINEWARRANTYENTITLED", valueMap: mark(({ contract, warranty }) => !contract && warranty) },
    { key: "LINESCONTRACTENTITLED", valueMap: mark(({ contract }) => contract) },
  ];
}

/**
 * The contracts on record for the products, or for their work order. If no check is wanted, all contracts that the products
 * name.
 */
async function readDefinitions(
  { ids }: PricedOrder,
  products: ServicedProduct[],
  contracts: CoveringContract[],
  { sparesEntitlementCheck }: Profile,
): Promise<PricingEntry[]> {
  const entitlements = await read<{ contract: string | null; product: string | null }>(
    inForce(
      "ZAVAZ__Entitlement_History__c",
      (isInForce) => orgSql`SELECT ZAVAZ__Service_Contract__c AS contract, ZAVAZ__Work_Detail__c AS product
        FROM ZAVAZ__Entitlement_History__c
        WHERE (ZAVAZ__Work_Detail__c IN (${products.map(({ Id }) => Id)})
          OR ZAVAZ__Service_Order__c IN (${ids})) AND ${isInForce}`,
    ),
  );
  const named = contracts.map(({ id }) => id);
  // A row that names a product counts with whatever contract it has. A row for the order alone
  // counts only if one of the products names its contract: if they name C1, an order row for C2 is
  // ignored.
  const entitling = entitlements.flatMap(({ contract, product }) =>
    contract && (product || named.includes(contract)) ? contract : [],
  );
  const isOnRecord = entitling.length > 0;
  if (isOnRecord) {
    logger().info("Obtain Entitlement History");
  } else if (sparesEntitlementCheck) {
    logger().info("Entitlement history not present, obtain details directly from service contract");
  } else {
    logger().warning("can not obtain PSLine entitlement details");
    return [];
  }
  // With C1 on record and C1 and C2 named by products, the result is C1 if the check is wanted,
  // and C1 and C2 if it is spared.
  const wanted = [...new Set([...entitling, ...(sparesEntitlementCheck ? named : [])])];
  // Happens if the check is spared, nothing is on record, and the products have warranties but no
  // contracts.
  if (wanted.length === 0) return [];
  const found = await select(selections.contract, orgSql`Id IN (${wanted})`);
  const valueMap = wanted.flatMap((id) => {
    const record = found.find(({ Id }) => Id === id);
    // A contract on record that no product names is still returned, with an empty list of lines.
    if (record) return [{ values: contracts.find((contract) => contract.id === id)?.lines ?? [], record }];
    logger().warning(isOnRecord ? "PSLine contact defination not found" : `${id} - record not found`);
    return [];
  });
  return [{ key: "LINECONTRACTDEFINITION", valueMap }];
}

/**
 * Reads the prices agreed in each contract and those in its price books. They are returned as two
 * groups, because the caller puts the contract definitions between them.
 */
async function readAgreedPrices(contracts: CoveringContract[], { parts, activities }: Wanted) {
  const ids = contracts.map(({ id }) => id);
  // If the products have warranties only, the list of ids is empty, `orgSql` returns nothing, and
  // `select` answers with no rows without a query.
  const stored = await select(selections.contract, orgSql`Id IN (${ids})`);
  // The books of a contract are looked up once here, since both the parts and the labour prices
  // need them.
  const books = new Map(await Promise.all(stored.map(async (each) => [each.Id, await findBooks(each)] as const)));
  const forLines = async <Row extends object>(rowsOf: (contract: CoveringContract) => Promise<Row[]>) => {
    const rows = await Promise.all(contracts.map(rowsOf));
    // `Promise.all` keeps the order of the contracts, so the rows at an index belong to the
    // contract at that index. Two rows for contract A and one for B give three entries: two with
    // the lines of A, one with those of B.
    return contracts.flatMap(({ lines }, at) => rows[at]!.map((record) => ({ values: lines, record })));
  };
  const special = <Row extends object>(selection: Selection<Row>) =>
    forLines(({ id, currency }) => select(selection, orgSql`ZAVAZ__Service_Contract__c = ${id}`, currency));
  // A contract that isn't on the device has no entry in `books`, so `isWanted` gets an empty list.
  const inBook = <Row extends object>(
    selection: Selection<Row>,
    kind: keyof PriceBooks,
    isWanted: (books: string[]) => Sql | undefined,
  ) => forLines(({ id, currency }) => select(selection, isWanted(books.get(id)?.[kind] ?? []), currency));
  // The results are assigned by position, so the names and the calls must stay in the same order.
  const [partsPrices, discounts, labourPrices, expenses, partsBook, labourBook] = await Promise.all([
    special(selections.lineSpecialPartsPrice),
    special(selections.linePartsDiscount),
    special(selections.lineSpecialLabourPrice),
    special(selections.lineExpensePrice),
    inBook(selections.linePartsPrice, "parts", (books) => isPartIn(books, parts)),
    inBook(selections.lineLabourPrice, "labour", (books) => isLabourIn(books, activities)),
  ]);
  // The special entries are there even if their lists are empty. The entries for books are left
  // out if none of the contracts is on the device.
  const entries: Record<"special" | "books", PricingEntry[]> = {
    special: [
      { key: "LINEPARTSPRICING", valueMap: partsPrices },
      { key: "LINEPARTSDISCOUNTPRICING", valueMap: discounts },
      { key: "LINELABORPRICING", valueMap: labourPrices },
      { key: "LINEEXPENSEPRICING", valueMap: expenses },
    ],
    books:
      stored.length === 0
        ? []
        : [
            { key: "LINEPARTPRICEBOOK", valueMap: partsBook },
            { key: "LINELABORPRICEBOOK", valueMap: labourBook },
          ],
  };
  return entries;
}

/** Includes products that have a contract: a line's own warranty counts separately. */
async function readWarranties(products: ServicedProduct[], linesOf: LinesOf): Promise<PricingEntry[]> {
  const linesUnder = (id: string) => linesOf(products.filter(({ warranty }) => warranty === id));
  // A warranty whose products have no lines on the order has nothing to apply to, so it isn't
  // read.
  const ids = [...new Set(products.flatMap(({ warranty }) => warranty || []))].filter(
    (id) => linesUnder(id).length > 0,
  );
  const rows = await select(selections.warranty, orgSql`Id IN (${ids})`);
  if (rows.length === 0) return [];
  return [{ key: "IBWARRANTY", valueMap: rows.map((record) => ({ values: linesUnder(record.Id), record })) }];
}
