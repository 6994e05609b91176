import { KLOR, packageName } from "#lib/utils";
import { ask } from "#modules/com.tarvonel.client.asterwell.offline.model/src/event-bus";
import { conditionsFor } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query-literal";
import { SyncProvider, sayingOf } from "./sync-provider.ts";

/** Downloads the chosen machines, each with all of its parts. */
export class IBSyncProvider extends SyncProvider {
  protected readonly messages = sayingOf("IB", "Success: ");

  protected async perform(): Promise<void> {
    const { sync } = this;
    const found = sync.type === "incremental" ? await this.#findAtWorkOrders() : [];
    const known = new Set(sync.IBs);
    const fresh = found.filter((id) => !known.has(id));
    const since = sync.lastDataSyncTime;
    const changed = this.#treesOf(sync.IBs).map((each) => (since ? `LastModifiedDate > ${since} AND ${each}` : each));
    const brought = await this.download(machines(), [...changed, ...this.#treesOf(fresh)]);
    if (!this.#knowsTopmost()) {
      const parts = await this.refresh(machines(), { by: packageName("Parent__c") });
      await this.downloadAround(machines(), [], [...brought, ...parts]);
    }
    await this.#followMoved();
    const inserted = sync.state.inserted[machines()] ?? [];
    sync.IBs = [...new Set([...sync.IBs, ...inserted])];
  }

  /**
   * Others may have put one of the device's machines into a machine that isn't on the device yet, which is then downloaded with
   * all of its parts. Or they have taken out a part, which is then a topmost machine with parts of its own to download.
   */
  async #followMoved(): Promise<void> {
    const { IBs, state } = this.sync;
    const changed = await this.refresh(machines());
    const tops = await this.referencesOf(machines(), "Top_Level__c");
    const known = new Set([...IBs, ...(state.inserted[machines()] ?? [])]);
    const unknown = this.#treesOf(tops.filter((id) => !known.has(id)));
    const chosen = new Set(IBs);
    const takenOut = changed.filter((id) => !chosen.has(id));
    await this.download(machines(), [...unknown, ...this.conditionsBy(machines(), topLevel(), takenOut)]);
  }

  /** The machines at the places of Ferrodesk's work orders. */
  async #findAtWorkOrders(): Promise<string[]> {
    const places = (await ask("ASTERWELL.GET_FD_TOP_LEVEL_IBS", { http: this.sync.http })) ?? [];
    const atPlaces = conditionsFor(packageName("Site__c"), [...new Set(places)]);
    const isTopmost = this.#knowsTopmost() ? `${topLevel()} = NULL AND ` : "";
    return this.download(
      machines(),
      atPlaces.map((condition) => isTopmost + condition),
    );
  }

  #knowsTopmost(): boolean {
    return this.sync.describe(machines()).fields.some(({ name }) => name === topLevel());
  }

  /** Conditions that find the machines and all of their parts. */
  #treesOf(ids: string[]): string[] {
    const chosen = [...new Set(ids)];
    return [...conditionsFor("Id", chosen), ...this.conditionsBy(machines(), topLevel(), chosen)];
  }
}

function machines(): string {
  return packageName("Installed_Product__c");
}

function topLevel(): string {
  return packageName("Top_Level__c");
}

KLOR.Package("com.tarvonel.client.asterwell.sync.service.impl").Class("IBSyncProvider", IBSyncProvider);
