import { KLOR, packageName } from "#lib/utils";
import { ask } from "#modules/com.tarvonel.client.asterwell.offline.model/src/event-bus";
import { conditionsFor } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query-literal";
import { SyncProvider } from "./sync-provider.ts";

/** The chosen machines, each with all its parts. */
export class IBSyncProvider extends SyncProvider {
  protected readonly messages = {
    beforerun: "Before starting IB sync",
    step: "Starting IB sync",
    success: "Success: IB sync finished successfully",
    status: "cleaning up IB sync provider",
  };

  protected async perform(): Promise<void> {
    const { sync } = this;
    const found = sync.type === "incremental" ? await this.#findAtWorkOrders() : [];
    const known = new Set(sync.IBs);
    const fresh = found.filter((id) => !known.has(id));
    const since = sync.lastDataSyncTime;
    const changed = treesOf(sync.IBs).map((each) => (since ? `LastModifiedDate > ${since} AND ${each}` : each));
    await this.download(machines(), [...changed, ...treesOf(fresh)]);
    await this.#followMoved();
    const inserted = sync.state.inserted[machines()] ?? [];
    sync.IBs = [...new Set([...sync.IBs, ...inserted])];
  }

  /** Others may have made a machine of this device a part of one that isn't here yet: then that comes with all its parts. */
  async #followMoved(): Promise<void> {
    const { IBs, state } = this.sync;
    const tops = await this.refresh(machines(), {
      take: (record) => record[packageName("Top_Level__c")] as string | null,
    });
    const known = new Set([...IBs, ...(state.inserted[machines()] ?? [])]);
    await this.download(machines(), treesOf(tops.flatMap((id) => (id && !known.has(id) ? id : []))));
  }

  /** The machines at the places of the other application's work orders. */
  async #findAtWorkOrders(): Promise<string[]> {
    const places = (await ask("ASTERWELL.GET_FD_TOP_LEVEL_IBS")) ?? [];
    const atPlaces = conditionsFor(packageName("Site__c"), [...new Set(places)]);
    return this.download(
      machines(),
      atPlaces.map((condition) => `${packageName("Top_Level__c")} = NULL AND ${condition}`),
    );
  }
}

function machines(): string {
  return packageName("Installed_Product__c");
}

/** Conditions that find the machines and all their parts. */
function treesOf(ids: string[]): string[] {
  const chosen = [...new Set(ids)];
  return [...conditionsFor("Id", chosen), ...conditionsFor(packageName("Top_Level__c"), chosen)];
}

KLOR.Package("com.tarvonel.client.asterwell.sync.service.impl").Class("IBSyncProvider", IBSyncProvider);
