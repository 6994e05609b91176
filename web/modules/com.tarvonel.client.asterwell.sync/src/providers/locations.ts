import { KLOR, packageName } from "#lib/utils";
import { ask } from "#modules/com.tarvonel.client.asterwell.offline.model/src/event-bus";
import type { StoredRecord } from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import { conditionsFor } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query-literal";
import { SyncProvider } from "./sync-provider.ts";

/** A place, and the one that it is part of. */
interface Place {
  id: string;
  parent: string;
}

/** The places where the machines stand, and all around them. */
export class LocationSyncProvider extends SyncProvider {
  protected readonly messages = {
    beforerun: "Before starting Location sync",
    step: "Starting Location sync",
    success: "Success: Location sync finished successfully",
    status: "cleaning up Location sync provider",
  };

  protected async perform(): Promise<void> {
    const [locations, sublocations] = [packageName("Site__c"), packageName("Sub_Location__c")];
    const machines = packageName("Installed_Product__c");
    if (this.sync.IBs.length === 0) await this.#downloadPlacesOfWorkOrders(locations);
    await this.refresh(sublocations);
    const parts = [
      ...(await this.referencesOf(machines, "Sub_Location__c")),
      ...(await this.referencesOf(sublocations, "Parent__c")),
    ];
    await this.#walk(sublocations, [...new Set(parts)], false);
    await this.refresh(locations);
    await this.refresh(locations, { by: packageName("Parent__c") }); // what is new within a known place
    const places = [
      ...(await this.referencesOf(machines, "Site__c")),
      ...(await this.referencesOf(sublocations, "Location__c")),
      ...(await this.referencesOf(locations, "Parent__c")),
    ];
    await this.#walk(locations, [...new Set(places)], true);
  }

  /** Goes up to the topmost places, and from each down to all that are part of it. */
  async #walk(objectName: string, ids: string[], isDownToo: boolean): Promise<void> {
    const parent = packageName("Parent__c");
    const take = (record: StoredRecord): Place => ({ id: record.Id, parent: (record[parent] as string) || "" });
    const [seen, asked] = [new Set<string>(), new Set<string>()];
    let wanted = ids;
    let above: string[] = [];
    while (wanted.length > 0 || above.length > 0) {
      for (const id of wanted) asked.add(id);
      const conditions = [
        ...conditionsFor("Id", wanted),
        ...(isDownToo ? this.conditionsBy(objectName, parent, above) : []),
      ];
      const places = await this.download(objectName, conditions, take);
      above = places.map(({ id }) => id).filter((id) => !seen.has(id));
      for (const id of above) seen.add(id);
      wanted = [...new Set(places.flatMap((place) => place.parent || []))].filter(
        (id) => !seen.has(id) && !asked.has(id),
      );
      if (!isDownToo) above = [];
    }
  }

  /** Without any machine there are still the customers of the other application. */
  async #downloadPlacesOfWorkOrders(locations: string): Promise<void> {
    const found = await ask("ASTERWELL.GET_FD_ACCOUNTS_LOCATIONS");
    if (!found && this.sync.type === "purge") throw new Error("It is not known which customers have to stay");
    this.sync.fdaccounts = found?.accountIds ?? [];
    await this.downloadByIds(locations, found?.locationIds ?? []);
  }
}

KLOR.Package("com.tarvonel.client.asterwell.sync.service.impl").Class("LocationSyncProvider", LocationSyncProvider);
