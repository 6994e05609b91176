/**
 * Gives stored snippets the data that the price of a work order depends on. The product's own snippets are in `web/snippets`,
 * with all price rules.
 */
import { KLOR } from "#lib/utils";
import type { SaveRequest } from "#modules/com.tarvonel.client.offline.sal.model/src/targetrecord";
import "#modules/com.tarvonel.client.runtime/src/jsee";
import { loadPricingDefinition } from "./pricingdefinition/load.ts";
import type { PricingDefinition } from "./pricingdefinition/pricing-definition.ts";
import { logger } from "./pricingdefinition/read.ts";

export type * from "./pricingdefinition/pricing-definition.ts";

declare module "#modules/com.tarvonel.client.runtime/src/jsee" {
  interface ExpressionEngine {
    getPricingDefinition: typeof getPricingDefinition;
    /** "ZAVAZ", without the underscores that follow it in names. */
    getOrgNamespace(): string;
  }
}

/** Adds the functions that price snippets need to the expression engine. */
export function init(): void {
  const namespace = KLOR.OrgNamespace ?? "";
  Object.assign($EXPR, { getPricingDefinition, getOrgNamespace: () => namespace });
}

/**
 * Calls back once, and only after this has returned. There is no definition if the page has no work order, or if its prices
 * can't be read.
 */
function getPricingDefinition(
  context: SaveRequest,
  callback: (definition: PricingDefinition | undefined) => void,
): void {
  loadPricingDefinition(context)
    .catch((error: unknown) => void logger().error(error))
    .then((definition) => callback(definition ?? undefined))
    .catch((error: unknown) => logger().error(error));
}

KLOR.Package("com.tarvonel.client.offline.dpx.app.utils.pricingdefinition")["init"] = init;
