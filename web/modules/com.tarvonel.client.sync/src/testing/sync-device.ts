import "#lib/framework";
import { vi } from "vitest";
import { AbstractApplication } from "#lib/api";
import { Service } from "#lib/core";
import { KLOR } from "#lib/utils";
import { ContainerDevice, USERNAME } from "#modules/com.tarvonel.client.offline.sal.model/src/testing/container-device";
import type { UserInfo } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { forgetOwnForms } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/writing/disputes";
import {
  CacheObjectsWithViewProcessesExtension,
  CacheRecordTypeIdsExtension,
  SetupTableIdPrefixExtension,
  SetupTableInDBExtension,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/object-maps";
import { pauses } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/patience";
import { forgetRemoteIds } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import { passSeconds } from "#org/crm/times";
import type { Org } from "#org/org";
import { signIn } from "#org/testing/visitor";
import type { SyncService } from "../sync-manager/sync-service.ts";
import { SyncImpl } from "../synchronizer/sync-impl.ts";
import "../module.ts";
import "./xml-parser.ts";

export { USERNAME };

/** A device without a web view, on which the application syncs. */
export class SyncDevice extends ContainerDevice {
  static #current: SyncDevice;
  /** The timers that watch the connection for the page at work. */
  static #watches: NodeJS.Timeout[] = [];

  application!: AbstractApplication & { getUserInfo(): UserInfo; getSyncImpl(): SyncImpl };
  manager!: SyncService;
  synchronizer!: SyncImpl;

  static async start(org: Org, username = USERNAME, name = "device-1"): Promise<SyncDevice> {
    KLOR.getLoggingService().setTargetSettings({});
    pauses.letPass = async (milliseconds) => passSeconds(milliseconds / 1000);
    const device = new SyncDevice(await signIn(org, username), username, name);
    device.openPage();
    return device;
  }

  /** The application as it is after its start, before any sync. */
  override openPage(): void {
    this.connect();
    SyncDevice.#current = this;
    forgetRemoteIds();
    forgetOwnForms();
    KLOR.OrgNamespace = "ZAVAZ";
    KLOR.getClient().addApplicationParameter("client-type", "mobile");
    KLOR.getClient().addApplicationParameter("client-uuid", this.name);
    KLOR.getClient().addApplicationParameter("sal-native", true);
    if (!KLOR.getClient().getService("com.tarvonel.client.syncmanager")) {
      KLOR.getClient().registerService(new CurrentManager(undefined as never, "com.tarvonel.client.syncmanager", ""));
    }
    // earlier pages are gone, and would ask this device about its connection for ever
    for (const watch of SyncDevice.#watches) clearInterval(watch);
    const begun = vi.spyOn(globalThis, "setInterval");
    this.manager = KLOR.create<SyncService>("com.tarvonel.client.sync.impl.SyncService");
    SyncDevice.#watches = begun.mock.results.map(({ value }) => value);
    begun.mockRestore();
    let user: UserInfo = {};
    this.application = Object.assign(new AbstractApplication(), {
      getUserInfo: () => user,
      getSyncImpl: () => this.synchronizer,
    });
    AbstractApplication.currentApp = this.application;
    this.synchronizer = new SyncImpl(this.application);
    for (const bus of [this.synchronizer, this.manager]) this.application.shareHandlers(bus);
    this.application.bind("SYNC_FINISHED_INITIALIZING", ({ data }) => {
      user = (data as { lastSync: { user?: UserInfo } }).lastSync.user ?? {};
    });
  }

  /** Starts the application, which fills an empty device. */
  async open(): Promise<void> {
    const opened = this.hears("SYNC_FINISHED_INITIALIZING");
    this.synchronizer.run();
    await opened;
  }

  /** Reads the metadata, as the framework does when it loads. */
  async readMetadata(): Promise<void> {
    await new SetupTableInDBExtension().perform();
    await new SetupTableIdPrefixExtension().perform();
    await new CacheRecordTypeIdsExtension().perform();
    await new CacheObjectsWithViewProcessesExtension().perform();
  }

  /** Resolves with the data of the next event of that name. */
  hears<Data = unknown>(name: string): Promise<Data> {
    return new Promise((resolve) => {
      const hear = ({ data }: { data?: unknown }) => {
        this.application.unbind(name, hear);
        resolve(data as Data);
      };
      this.application.bind(name, hear);
    });
  }

  static get currentManager(): SyncService {
    return SyncDevice.#current.manager;
  }

  protected override endPage(): void {
    super.endPage();
    this.manager.startSync = () => undefined; // a page that is gone starts nothing any more
    this.manager.stopSync();
    this.synchronizer.stopConnectivityMonitor();
  }
}

/** Each opened page has a sync manager of its own. */
class CurrentManager extends Service {
  override getInstance(): object {
    return SyncDevice.currentManager;
  }
}
