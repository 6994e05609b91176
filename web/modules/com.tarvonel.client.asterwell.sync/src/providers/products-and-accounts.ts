import { KLOR, packageName } from "#lib/utils";
import { sqlLiteral } from "#lib/utils/sql-literal";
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
    const known = new Set(await readServerIds(`SELECT Id FROM Product2 WHERE Id IN (${sqlLiteral(ids)})`));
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
      ["Installed_Product__c", "Company__c"],
      ["Site__c", "Account__c"],
    ].map((names) => names.map(packageName));
    const ofOrg = owned.map(
      ([table, owner]) => `SELECT ${owner} AS Id FROM ${table} WHERE Id NOT IN (${UNSENT_IDS_OF_EXPLORER})`,
    );
    return readServerIds(
      `SELECT Id FROM (${ofOrg.join(" UNION ")}) WHERE Id <> '' AND Id NOT IN (SELECT Id FROM Account)`,
    );
  }
}

const providers = KLOR.Package("com.tarvonel.client.asterwell.sync.service.impl");
providers.Class("ProductSyncProvider", ProductSyncProvider);
providers.Class("AccountSyncProvider", AccountSyncProvider);
