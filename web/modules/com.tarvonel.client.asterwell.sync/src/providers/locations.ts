/*
 * Collects the places around the machines by following references: machines and sublocations lead
 * to further sublocations, and all of these lead to locations. The order of the steps matters,
 * because referencesOf reads what the run has stored so far. The machines have to be stored before
 * this provider runs, and the sublocations have to be complete before the locations are asked for.
 */
import { KLOR, packageName } from "#lib/utils";
import { ask } from "#modules/com.tarvonel.client.asterwell.offline.model/src/event-bus";
import { SyncProvider, sayingOf } from "./sync-provider.ts";

/** Downloads the machines' places, and all places around them. */
export class LocationSyncProvider extends SyncProvider {
  protected readonly messages = sayingOf("Location", "Success: ");

  protected async perform(): Promise<void> {
    const [locations, sublocations] = [packageName("Site__c"), packageName("Sub_Location__c")];
    const machines = packageName("Installed_Product__c");
    if (this.sync.IBs.length === 0) await this.#downloadPlacesOfWorkOrders(locations);
    await this.refresh(sublocations);
    const parts = [
      ...(await this.referencesOf(machines, "Sub_Location__c")),
      ...(await this.referencesOf(sublocations, "Parent__c")),
    ];
    await this.downloadAround(sublocations, parts);
    await this.refresh(locations);
    await this.refresh(locations, { by: packageName("Parent__c") }); // new places within known ones
    const places = [
      ...(await this.referencesOf(machines, "Site__c")),
      ...(await this.referencesOf(sublocations, "Location__c")),
      ...(await this.referencesOf(locations, "Parent__c")),
    ];
    // The empty list, which the sublocations go without, makes the walk go down as well as up. For
    // a machine at B inside A, it fetches B, then A, then A's other children.
    await this.downloadAround(locations, places, []);
  }

  /** Even without any machine, the places of Ferrodesk's customers are downloaded. */
  async #downloadPlacesOfWorkOrders(locations: string): Promise<void> {
    const found = await ask("ASTERWELL.GET_FD_ACCOUNTS_LOCATIONS", { http: this.sync.http });
    // A purge removes what it doesn't fetch, so it can't go on without an answer. Other syncs go
    // on with empty lists.
    if (!found && this.sync.type === "purge") throw new Error("It is not known which customers have to stay");
    this.sync.fdaccounts = found?.accountIds ?? [];
    await this.downloadByIds(locations, found?.locationIds ?? []);
  }
}

KLOR.Package("com.tarvonel.client.asterwell.sync.service.impl").Class("LocationSyncProvider", LocationSyncProvider);
