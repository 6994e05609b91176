import { translate } from "#modules/com.tarvonel.client.dpxconsole/src/utils/translation-service";
import type { Row } from "#modules/com.tarvonel.client.offline.sal.model/src/tables";
import type { SaveRequest } from "#modules/com.tarvonel.client.offline.sal.model/src/targetrecord";
import { readConditions } from "./conditions.ts";
import { findCoverage } from "./coverage.ts";
import { pricedOrder } from "./priced-order.ts";
import type { PricingDefinition } from "./pricing-definition.ts";
import { contractBookEntries, findStandardBooks, profileEntries, readProfile } from "./profile.ts";
import { read, select } from "./read.ts";
import { readReferenceNames } from "./reference-names.ts";
import { selections } from "./selections.ts";
import { coverServicedProducts } from "./serviced-products.ts";

/** Reads all that the lines on a page are priced by. Nothing is kept: the next call may find another contract. */
export async function loadPricingDefinition(page: SaveRequest): Promise<PricingDefinition> {
  const order = pricedOrder(page);
  const { id, currency, activities, serviced } = order;
  // what doesn't wait for anything goes first
  const covering = findCoverage(order);
  const products = select(selections.product, "Id IN (?)", [[...order.parts, ...serviced]]);
  const stored = read<Row<"ZAVAZ__Service_Order__c">>("SELECT * FROM ZAVAZ__Service_Order__c WHERE Id = ?", [id]);
  const names = stored.then(([row]) => readReferenceNames(row));

  const profile = await readProfile();
  const parts = profile.pricesLabourByProduct ? [...order.parts, ...serviced] : order.parts;
  const lineCoverage = coverServicedProducts(order, profile, parts);
  const [books, coverage] = await Promise.all([findStandardBooks(profile, { parts, activities }), covering]);

  const [conditions, partsPrices, labourPrices] = await Promise.all([
    readConditions(coverage.expressions),
    select(
      selections.partsPrice,
      "Pricebook2Id IN (?) AND Product2Id IN (?) AND IsActive = 'true'",
      [[...books.parts, ...coverage.parts], parts],
      currency,
    ),
    select(
      selections.labourPrice,
      "ZAVAZ__Price_Book__c IN (?) AND ZAVAZ__Activity_Type__c IN (?)",
      [[...books.labour, ...coverage.labour], activities],
      currency,
    ),
  ]);
  return [
    ...profileEntries(profile),
    ...books.entries,
    ...coverage.entries,
    ...contractBookEntries(profile, coverage),
    { key: "PRODUCT_DEFINITION", data: await products },
    ...conditions,
    { key: "PARTSPRICING", data: partsPrices },
    { key: "LABORPRICING", data: labourPrices },
    { key: "WORKORDER_DATA", data: await stored },
    ...(await lineCoverage),
    { key: "LOOKUP_DEFINITION", valueMap: await names },
    { key: "TAGS", valueMap: ownTexts() },
  ];
}

function ownTexts() {
  const key = "EVER005_TAG087";
  const value = translate(key, "");
  return value ? [{ key, value }] : [];
}
