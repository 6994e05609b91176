import { translate } from "#modules/com.tarvonel.client.dpxconsole/src/utils/translation-service";
import type { Row } from "#modules/com.tarvonel.client.offline.sal.model/src/tables";
import type { SaveRequest } from "#modules/com.tarvonel.client.offline.sal.model/src/targetrecord";
import { SystemData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { readConditions } from "./conditions.ts";
import { findCoverage } from "./coverage.ts";
import { contractBookEntries, readPrices, standardBooks } from "./price-books.ts";
import { pricedOrder } from "./priced-order.ts";
import type { PricingDefinition } from "./pricing-definition.ts";
import { profileEntries, readProfile } from "./profile.ts";
import { read, select } from "./read.ts";
import { readReferenceNames } from "./reference-names.ts";
import { selections } from "./selections.ts";
import { coverServicedProducts } from "./serviced-products.ts";

/** Reads all that the lines on a page are priced by. Nothing is kept: the next call may find another contract. */
export async function loadPricingDefinition(page: SaveRequest): Promise<PricingDefinition> {
  const order = pricedOrder(page);
  if (order.currency === "") order.currency = await readUsualCurrency();
  const { ids, currency, activities, serviced } = order;
  // what doesn't wait for anything goes first
  const covering = findCoverage(order);
  const products = select(selections.product, "Id IN (?)", [[...order.parts, ...serviced]]);
  const stored = read<Row<"ZAVAZ__Service_Order__c">>("SELECT * FROM ZAVAZ__Service_Order__c WHERE Id IN (?)", [ids]);
  const names = stored.then(([row]) => readReferenceNames(row && { ...row, ...order.values }));

  const profile = await readProfile();
  const wanted = { parts: profile.pricesLabourByProduct ? [...order.parts, ...serviced] : order.parts, activities };
  const lineCoverage = coverServicedProducts(order, profile, wanted);
  const books = standardBooks(profile, wanted);
  const standardPrices = readPrices(books, wanted, currency);

  const coverage = await covering;
  const others = {
    parts: coverage.parts.filter((book) => !books.parts.includes(book)),
    labour: coverage.labour.filter((book) => !books.labour.includes(book)),
  };
  const [conditions, standard, agreed] = await Promise.all([
    readConditions(coverage.expressions),
    standardPrices,
    readPrices(others, wanted, currency),
  ]);
  return [
    ...profileEntries(profile),
    ...books.entries,
    ...coverage.entries,
    ...contractBookEntries(profile, coverage),
    { key: "PRODUCT_DEFINITION", data: await products },
    ...conditions,
    { key: "PARTSPRICING", data: [...standard.parts, ...agreed.parts] },
    { key: "LABORPRICING", data: [...standard.labour, ...agreed.labour] },
    { key: "WORKORDER_DATA", data: await stored },
    ...(await lineCoverage),
    { key: "LOOKUP_DEFINITION", valueMap: await names },
    { key: "TAGS", valueMap: ownTexts() },
  ];
}

/**
 * A new work order gets the technician's currency from the org. The others that the technician has made tell which that is,
 * or else most of those on the device.
 */
async function readUsualCurrency(): Promise<string | undefined> {
  const [usual] = await read<{ currency: string }>(
    `SELECT CurrencyIsoCode AS currency FROM ZAVAZ__Service_Order__c WHERE CurrencyIsoCode <> ''
      GROUP BY CurrencyIsoCode ORDER BY SUM(CreatedById = ?) DESC, COUNT(*) DESC LIMIT 1`,
    [SystemData.getUserInfo().UserId ?? null],
  );
  return usual?.currency;
}

function ownTexts() {
  const key = "EVER005_TAG087";
  const value = translate(key, "");
  return value ? [{ key, value }] : [];
}
