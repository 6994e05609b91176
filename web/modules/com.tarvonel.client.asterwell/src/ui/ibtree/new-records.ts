/*
 * Builds the field values of new records from the place where they are added. Both functions take
 * a path with the nearest node first and let `placeBelow` choose the references.
 */
import { references } from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import type { Values } from "#modules/com.tarvonel.client.asterwell.offline.model/src/requests";
import { type Path, placeBelow } from "./places.ts";

/** A new machine for each product, placed below a node. */
export function newMachines(products: readonly Values[], path: Path, accountId?: string): Values[] {
  // Below M2, which is in M1 at L1, a machine gets Parent M2, Top_Level M1 and Site L1.
  const { Site, Sub_Location, Parent, Top_Level } = placeBelow(path);
  return products.map((product) => ({
    Name: product["Name"],
    ...references({ Company: accountId, Site, Sub_Location, Parent, Top_Level }),
    ...references({ Product: product["Id"], Product_Name: product["Name"] }),
    Category__c: product["CategoryId__c__id"],
    DeviceType2__c: product["DeviceType2__c__id"],
    Brand2__c: product["Brand2__c__id"],
  }));
}

export type PlaceType = "LOCATION" | "SUBLOCATION";

export function newPlace(nodeType: PlaceType, path: Path, accountId?: string): Values {
  const { Site, Sub_Location } = placeBelow(path);
  if (nodeType === "LOCATION") return { Name: "New Location", ...references({ Account: accountId, Parent: Site }) };
  // Here Parent is the nearest sub-location, whereas a new location has the nearest location as
  // its Parent.
  return { Name: "New Sub-Location", ...references({ Account: accountId, Parent: Sub_Location, Location: Site }) };
}
