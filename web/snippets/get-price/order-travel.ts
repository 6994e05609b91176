import { numberIn } from "./amounts.ts";
import { firstApplying } from "./conditions.ts";
import type { Definition, RowOf } from "./definition.ts";
import type { Fields } from "./fields.ts";
import { getMasterWorkOrder } from "./master-work-order.ts";

export type TravelPolicy = Partial<RowOf<"CONTRACT_TRAVELPOLICY">>;

/** How a work order is charged for travel. */
export interface OrderTravel {
  policy?: TravelPolicy;
  /** Whether travel is charged line by line. Otherwise it is charged once for the whole order, and the lines cost nothing. */
  isByLine: boolean;
  /** The amount that is charged once for the whole order. */
  amount: number;
}

export function chargeTravel(header: Fields, definition: Definition): OrderTravel {
  const policy = getTravelPolicy(header, definition) ?? defaultPolicy(definition);
  const unit = policy?.Unit__c;
  const isByLine = unit !== "Flat Rate" && unit !== "Zone Based";
  const charge = isByLine ? undefined : unit === "Flat Rate" ? policy : zoneOf(definition);
  header.put("Travel_Rate__c", charge ? charge.Rate__c : null);
  header.put("Travel_Unit__c", charge ? unit : null);
  return { policy, isByLine, amount: Math.max(numberIn(charge?.Rate__c), 0) };
}

function getTravelPolicy(header: Fields, definition: Definition): TravelPolicy | undefined {
  const policies = definition.rows("CONTRACT_TRAVELPOLICY");
  return policies && firstApplying(policies, definition, getMasterWorkOrder(header, definition));
}

function defaultPolicy(definition: Definition): TravelPolicy | undefined {
  const contracts = definition.rows("CONTRACT_DEFINITION");
  if (!contracts) return undefined;
  const { Default_Travel_Price__c: price, Default_Travel_Unit__c: unit } = contracts[0] ?? {};
  return { Rate__c: price || 0, Unit__c: unit || undefined };
}

function zoneOf(definition: Definition): RowOf<"CONTRACT_ZONEPRICING"> | undefined {
  const contract = definition.rows("CONTRACT_DEFINITION")?.[0];
  return contract && definition.rows("CONTRACT_ZONEPRICING")?.find(({ Zone__c }) => Zone__c === contract.Zone__c);
}
