/*
 * Runs the sync service in a test as on an opened page, with an explorer application whose dialogs
 * answer themselves. Opening a page connects the device, makes it the current one and gives it a
 * fresh service. `sync` then starts that service and waits for its final message, while `heard`
 * and `questions` collect what a test may want to check. Code that asks the client for the
 * registered sync service gets that of the device whose page was opened last, so a page has to be
 * open before.
 */
import "#lib/framework";
import { AbstractApplication, type Event } from "#lib/api";
import { Service as ServiceEntry } from "#lib/core";
import { KLOR } from "#lib/utils";
import { EventBus } from "#modules/com.tarvonel.client.asterwell.offline.model/src/event-bus";
import type { Explorer, RequestChoice } from "#modules/com.tarvonel.client.asterwell.offline.model/src/explorer";
import {
  GetFDAccountsLocations,
  GetFDTopLevelIBs,
} from "#modules/com.tarvonel.client.asterwell.offline.model/src/operations/ferrodesk-records";
import { FindByIB } from "#modules/com.tarvonel.client.asterwell.offline.model/src/operations/find-by-ib";
import type { SyncOrder, SyncStatus } from "#modules/com.tarvonel.client.asterwell.offline.model/src/sync-service";
import type { RequestData } from "#modules/com.tarvonel.client.mvc/src/api";
import { ContainerDevice, USERNAME } from "#modules/com.tarvonel.client.offline.sal.model/src/testing/container-device";
import { forgetRemoteIds } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import type { Org } from "#org/org";
import { signIn } from "#org/testing/visitor";
import "#modules/com.tarvonel.client.sync/src/testing/xml-parser";
import { Service } from "../service.ts";

/** The operations that the sync needs. On a real page, commands call them. */
const OPERATIONS: Record<string, new () => { performAsync(question: unknown, waiting?: unknown): void }> = {
  "ASTERWELL.FIND_BY_IB": FindByIB,
  "ASTERWELL.GET_FD_TOP_LEVEL_IBS": GetFDTopLevelIBs,
  "ASTERWELL.GET_FD_ACCOUNTS_LOCATIONS": GetFDAccountsLocations,
};

// Bound while the module loads and not in `openPage`, which runs again for each page and would
// bind the handlers again. Each request gets an operation of its own.
for (const [name, Operation] of Object.entries(OPERATIONS)) {
  EventBus.getInstance().bind(name, ({ data }: Event<RequestData>) => {
    new Operation().performAsync(data!.request, data!.responder);
  });
}

/** A laptop without a web view, which runs a stand-alone explorer. */
export class ExplorerDevice extends ContainerDevice {
  static #current: ExplorerDevice;

  service!: Service;
  /** The technician's choice after a request has failed too often. */
  choice: keyof Pick<RequestChoice, "onRetry" | "onCancel"> = "onCancel";
  /** The dialogs that the technician has seen. */
  readonly questions: string[] = [];
  /** All messages of the sync since the page was opened. */
  heard: SyncStatus[] = [];

  /**
   * Opens the page before it returns, so `service` is set for callers although the field has no
   * initial value.
   */
  static async start(org: Org, username = USERNAME, name?: string): Promise<ExplorerDevice> {
    KLOR.getLoggingService().setTargetSettings({});
    const device = new ExplorerDevice(await signIn(org, username), username, name);
    device.openPage();
    return device;
  }

  override openPage(): void {
    this.connect();
    ExplorerDevice.#current = this;
    forgetRemoteIds();
    KLOR.OrgNamespace = "ZAVAZ";
    KLOR.getClient().addApplicationParameter("sal-native", true);
    // Notes the dialog at once but answers it in a later task, when the caller has finished
    // showing it. `choice` is read only then, so a test can still change it until that moment. The
    // request must offer the chosen handler.
    const ask = (question: string) => (choice: RequestChoice) => {
      this.questions.push(question);
      setTimeout(() => choice[this.choice]!());
    };
    AbstractApplication.currentApp = Object.assign(new AbstractApplication(), {
      isAppEmbedded: () => false,
      getSearchResultsLimit: () => 250,
      workEnds: async () => {},
      showQuickMessage: () => {},
      showConnectionWarningDialog: ask("Connection Warning"),
      showConnectionErrorDialog: ask("Connection Error"),
      showRequestErrorDialog: ask("Server Error"),
    } satisfies Partial<Explorer>);
    const id = "com.tarvonel.client.asterwell.sync";
    // The client keeps one entry for all pages. A second page needs no new one, since the entry
    // looks up the current service at each call.
    if (!KLOR.getClient().getService(id)) {
      KLOR.getClient().registerService(new CurrentService(undefined as never, id, ""));
    }
    this.service = new Service();
    this.heard = [];
    // Bound before any sync can start, so `heard` also has the first message.
    this.service.bind("SYNC.STATUS", ({ data }: Event<SyncStatus>) => void this.heard.push(data!));
  }

  /** Resolves with the sync's last message. */
  sync(order: SyncOrder): Promise<SyncStatus> {
    return new Promise((resolve) => {
      // Listens before the sync starts, or a final message sent during `start` would be missed.
      // Messages of other types, such as progress, are passed over. The listener removes itself,
      // so the next sync on this page doesn't reach it. Without a final message the promise stays
      // open.
      const hear = ({ data }: Event<SyncStatus>) => {
        if (data?.type !== "complete" && data?.type !== "canceled") return;
        this.service.unbind("SYNC.STATUS", hear);
        resolve(data);
      };
      this.service.bind("SYNC.STATUS", hear);
      this.service.start(order);
    });
  }

  static get currentService(): Service {
    return ExplorerDevice.#current.service;
  }
}

/** Gives each opened page a sync service of its own. */
class CurrentService extends ServiceEntry {
  override getInstance(): object {
    return ExplorerDevice.currentService;
  }
}
