import { KLOR, packageName } from "#lib/utils";
import { joined, sql } from "#lib/utils/sql";
import { columnOf, tableOf } from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import { readServerIds, UNSENT_IDS_OF_EXPLORER } from "../own-tables.ts";
import { SyncProvider, sayingOf } from "./sync-provider.ts";
import { nodesOf } from "./templates.ts";

/** Downloads the machines' products, and those in the machines' templates. */
export class ProductSyncProvider extends SyncProvider {
  protected readonly messages = sayingOf("Product");

  protected async perform(): Promise<void> {
    const ofMachines = await this.referencesOf(packageName("Installed_Product__c"), "Product__c");
    const planned = this.sync.templates
      .flatMap(({ template }) => nodesOf(template))
      .flatMap(({ product }) => product?.productId || []);
    await this.downloadByIds("Product2", [...ofMachines, ...(await this.#missing(planned))]);
    await this.refresh("Product2");
  }

  /**
   * Products that the device doesn't have. An initial sync and a purge need all of them, since they remove whatever they don't
   * fetch.
   */
  async #missing(ids: string[]): Promise<string[]> {
    if (this.sync.isInitial || this.sync.type === "purge") return ids;
    const known = new Set(await readServerIds(sql`SELECT Id FROM Product2 WHERE Id IN (${ids})`));
    return ids.filter((id) => !known.has(id));
  }
}

/** Downloads the customers that own the machines and places. */
export class AccountSyncProvider extends SyncProvider {
  protected readonly messages = sayingOf("Account");

  protected async perform(): Promise<void> {
    const ofMachines = await this.referencesOf(packageName("Installed_Product__c"), "Company__c");
    const ofPlaces = await this.referencesOf(packageName("Site__c"), "Account__c");
    const missing = this.sync.lastDataSyncTime ? await this.#missing() : [];
    await this.downloadByIds("Account", [...ofMachines, ...ofPlaces, ...missing, ...this.sync.fdaccounts]);
    await this.refresh("Account");
  }

  /**
   * Customers that the office shared with the technician only after their machines had been downloaded. No change to a record
   * tells the device about that.
   */
  #missing(): Promise<string[]> {
    const owned = [
      [tableOf("IB"), columnOf("Company__c")],
      [tableOf("LOCATION"), columnOf("Account__c")],
    ] as const;
    const owners = owned.map(([table, owner]) => {
      return sql`SELECT ${owner} AS Id FROM ${table} WHERE Id NOT IN (${UNSENT_IDS_OF_EXPLORER})`;
    });
    return readServerIds(
      sql`SELECT Id FROM (${joined(owners, " UNION ")}) WHERE Id <> '' AND Id NOT IN (SELECT Id FROM Account)`,
    );
  }
}

const providers = KLOR.Package("com.tarvonel.client.asterwell.sync.service.impl");
providers.Class("ProductSyncProvider", ProductSyncProvider);
providers.Class("AccountSyncProvider", AccountSyncProvider);
