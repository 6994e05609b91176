/*
 * Assembles the pricing definition of one page from queries that run side by side where they can.
 * The currency has to be settled first, because most amounts are selected by it. The search for
 * coverage is started once and its promise shared: the conditions need its expressions, and the
 * price lists need its books. The profile decides which books and products are priced, so those
 * reads wait for it. If one of the reads fails, the whole definition fails.
 */
import { NUMBER_TYPES, packageName } from "#lib/utils";
import type { Row } from "#modules/com.tarvonel.client.offline.sal.model/src/tables";
import type { SaveRequest } from "#modules/com.tarvonel.client.offline.sal.model/src/targetrecord";
import { SystemData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { shareFields } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";
import { translate } from "#toolkit/core/texts";
import { readConditions } from "./conditions.ts";
import { findCoverage } from "./coverage.ts";
import { contractBookEntries, readPrices, standardBooks } from "./price-books.ts";
import { type PricedOrder, pricedOrder } from "./priced-order.ts";
import type { PricingDefinition, PricingEntry } from "./pricing-definition.ts";
import { type Profile, profileEntries, readProfile } from "./profile.ts";
import { orgSql, read, select } from "./read.ts";
import { readReferenceNames } from "./reference-names.ts";
import { selections } from "./selections.ts";
import { coverServicedProducts } from "./serviced-products.ts";

/** Reads everything that the prices of a page's lines depend on. Nothing is kept: the next call may find another contract. */
export async function loadPricingDefinition(page: SaveRequest): Promise<PricingDefinition> {
  const order = pricedOrder(page);
  // Only an empty text is replaced. Undefined stands for an org with one currency and must stay as
  // it is. This has to finish before `findCoverage` starts, which filters by the currency.
  if (order.currency === "") order.currency = await readUsualCurrency();
  // queries that don't depend on others are sent first
  const covering = findCoverage(order);
  const stored = read<Row<"ZAVAZ__Service_Order__c">>(
    orgSql`SELECT * FROM ZAVAZ__Service_Order__c WHERE Id IN (${order.ids})`,
  );
  // Reference names come from the stored row with the page's values laid over it, so an unsaved
  // change wins. The spread makes a copy, and WORKORDER_DATA below still gets the row as stored.
  // Without a stored row, `readReferenceNames` gets undefined.
  const [products, names, conditions, { books, prices, lineCoverage }] = await Promise.all([
    select(selections.product, orgSql`Id IN (${[...order.parts, ...order.serviced]})`),
    stored.then(([row]) => readReferenceNames(row && { ...row, ...order.values })),
    covering.then(({ expressions }) => readConditions(expressions)),
    readProfile().then((profile) => readByProfile(order, profile, covering)),
  ]);
  return [
    ...books,
    { key: "PRODUCT_DEFINITION", data: products },
    ...conditions,
    ...prices,
    { key: "WORKORDER_DATA", data: await stored, numberFields: await readNumberFields() },
    ...lineCoverage,
    { key: "LOOKUP_DEFINITION", valueMap: names },
    { key: "TAGS", valueMap: ownTexts() },
  ];
}

/** Reads the data that depend on the technician's profile: it says which price books count, and how labour is priced. */
async function readByProfile(
  order: PricedOrder,
  profile: Profile,
  covering: ReturnType<typeof findCoverage>,
): Promise<Record<"books" | "prices" | "lineCoverage", PricingEntry[]>> {
  const { currency, activities, serviced } = order;
  // If labour is priced by product, the serviced products are looked up in the parts price books
  // as well: a parts line for P1 and a labour line for P2 give the parts P1 and P2.
  const wanted = { parts: profile.pricesLabourByProduct ? [...order.parts, ...serviced] : order.parts, activities };
  const books = standardBooks(profile, wanted);
  const [lineCoverage, standard, coverage, agreed] = await Promise.all([
    coverServicedProducts(order, profile, wanted),
    readPrices(books, wanted, currency),
    covering,
    covering.then(({ parts, labour }) => {
      // A contract may name a book that the settings name too. Its prices are already in
      // `standard`, so reading it again would list each of them twice. With standard books B1 and
      // B2 and the contract's book B2, nothing is left to read here.
      const others = {
        parts: parts.filter((book) => !books.parts.includes(book)),
        labour: labour.filter((book) => !books.labour.includes(book)),
      };
      return readPrices(others, wanted, currency);
    }),
  ]);
  // The contract's book entries are made from the whole `coverage`, not from `others`, so a book
  // that both sources name is still listed as the contract's.
  return {
    books: [
      ...profileEntries(profile),
      ...books.entries,
      ...coverage.entries,
      ...contractBookEntries(profile, coverage),
    ],
    prices: [
      { key: "PARTSPRICING", data: [...standard.parts, ...agreed.parts] },
      { key: "LABORPRICING", data: [...standard.labour, ...agreed.labour] },
    ],
    lineCoverage,
  };
}

/**
 * A new work order gets the technician's currency from the org. Until then, this is the usual currency of the technician's
 * other work orders, or else of all those on the device.
 */
async function readUsualCurrency(): Promise<string | undefined> {
  const { UserId } = SystemData.getUserInfo();
  // The comparison counts as 1 or 0, so the sum is the number of the technician's own orders in a
  // currency. Two own orders in EUR outrank five of colleagues in USD; without any own orders, the
  // sums are equal and the larger count decides.
  const [usual] = await read<{ currency: string }>(
    orgSql`SELECT CurrencyIsoCode AS currency FROM ZAVAZ__Service_Order__c WHERE CurrencyIsoCode <> ''
      GROUP BY CurrencyIsoCode ORDER BY SUM(CreatedById = ${UserId}) DESC, COUNT(*) DESC LIMIT 1`,
  );
  // Undefined if no stored order has a currency, which later reads treat like an org with a single
  // one.
  return usual?.currency;
}

async function readNumberFields(): Promise<string[]> {
  const fields = await shareFields(packageName("Service_Order__c"));
  return fields.filter(({ type }) => NUMBER_TYPES.includes(type!)).map(({ name }) => name);
}

function ownTexts() {
  const key = "EVER005_TAG087";
  const value = translate(key, "");
  // Without a text the list is empty, but the TAGS entry itself remains.
  return value ? [{ key, value }] : [];
}
