import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import "#lib/framework";
import { Database } from "#container/database";
import { AbstractApplication } from "#lib/api";
import { Service } from "#lib/core";
import { KLOR } from "#lib/utils";
import { AbstractClient, type Command } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import { DeviceFiles, type FileCommand } from "#modules/com.tarvonel.client.offline.sal.model/src/testing/device-files";
import type { UserInfo } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { resetAllJSCaches } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/cache/memory-cache";
import {
  CacheObjectsWithViewProcessesExtension,
  CacheRecordTypeIdsExtension,
  SetupTableIdPrefixExtension,
  SetupTableInDBExtension,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/object-maps";
import { getOpenRecordRemoteIds } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import type { Org } from "#org/org";
import { signIn, type Visitor } from "#org/testing/visitor";
import { SyncImpl } from "../impl/sync-impl.ts";
import type { SyncService } from "../syncservice/sync-service.ts";
import "../module.ts";
import "./xml-parser.ts";

export const USERNAME = "tech@demo.example";

/** Only the database, its files and the org are real. Everything else answers at once, so that a sync takes no longer than it must. */
const ANSWERS: Record<string, unknown> = {
  DEVICEINFO: { "client-type": "mobile", details: { uuid: "device-1" } },
  LOGININFO: { UserName: USERNAME, AppVersion: "1.0.0", TimeZone: "Europe/Berlin", TimeZoneOffSet: "+01:00" },
  LOCALEFORMAT: {
    date: "dd.MM.yyyy",
    time: "HH:mm",
    long_date: "d. MMMM yyyy",
    locale: { value: "en" },
    number_decimal_separator: ".",
    number_group_separator: ",",
  },
};

/** A device without a web view: the container's own encrypted database, and a technician signed in at an org. */
export class SyncDevice {
  static #current: SyncDevice;

  isConnected = true;
  /** After so many requests the power goes, and nothing reaches the disk or the server any more. */
  requestsLeft = Number.POSITIVE_INFINITY;
  /** Commands that contain this text fail. */
  refused?: string;
  readonly files = new DeviceFiles();
  application!: AbstractApplication & { getUserInfo(): UserInfo; getSyncImpl(): SyncImpl };
  manager!: SyncService;
  synchronizer!: SyncImpl;
  readonly #folder = mkdtempSync(join(tmpdir(), "device-"));
  #database = this.#openDatabase();
  #requests = 0;
  #underWay = 0;

  private constructor(readonly technician: Visitor) {}

  static async start(org: Org): Promise<SyncDevice> {
    KLOR.getLoggingService().setTargetSettings({});
    const device = new SyncDevice(await signIn(org, USERNAME));
    device.openPage();
    return device;
  }

  /** The application as it is after its start, before any sync. */
  openPage(): void {
    SyncDevice.#current = this;
    const remembered = getOpenRecordRemoteIds() as Record<string, string>;
    for (const id of Object.keys(remembered)) delete remembered[id]; // a page that was opened anew knows nothing
    const client = class extends AbstractClient {
      static override execute = (command: Command) => void SyncDevice.#current.#execute(command);
    };
    KLOR.Package("com.tarvonel.client.nativeservice").Class("Client", client);
    KLOR.OrgNamespace = "ZAVAZ";
    KLOR.getClient().addApplicationParameter("client-type", "mobile");
    KLOR.getClient().addApplicationParameter("client-uuid", "device-1");
    KLOR.getClient().addApplicationParameter("sal-native", true);
    if (!KLOR.getClient().getService("com.tarvonel.client.syncmanager")) {
      KLOR.getClient().registerService(new CurrentManager(undefined as never, "com.tarvonel.client.syncmanager", ""));
    }
    this.manager = KLOR.create<SyncService>("com.tarvonel.client.sync.impl.SyncService");
    let user: UserInfo = {};
    this.application = Object.assign(new AbstractApplication(), {
      getUserInfo: () => user,
      getSyncImpl: () => this.synchronizer,
    });
    AbstractApplication.currentApp = this.application;
    this.synchronizer = new SyncImpl(this.application);
    this.application.bind("SYNC_FINISHED_INITIALIZING", ({ data }) => {
      user = (data as { lastSync: { user?: UserInfo } }).lastSync.user ?? {};
    });
  }

  /** Changes what is stored, as somebody else would: nobody may go on with what they have read before. */
  run(statement: string): void {
    resetAllJSCaches();
    this.#database.run([{ text: statement }], true);
  }

  read<Row = Record<string, unknown>>(select: string): Row[] {
    return this.#database.read(select) as Row[];
  }

  /** The application starts, and fills an empty device. */
  async open(): Promise<void> {
    const opened = this.hears("SYNC_FINISHED_INITIALIZING");
    this.synchronizer.run();
    await opened;
  }

  /** As the framework does when it loads. */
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

  /** The page and what it held in memory are gone; the database holds what had reached the disk. */
  restart(): void {
    this.#endPage();
    this.#database.close();
    this.#database = this.#openDatabase();
    this.requestsLeft = Number.POSITIVE_INFINITY;
    this.openPage();
  }

  stop(): void {
    this.#endPage();
    this.#database.close();
    rmSync(this.#folder, { recursive: true });
  }

  /** In the middle of something. What the page has begun comes to its end, before another one begins. */
  async losePower(): Promise<void> {
    this.#endPage();
    await this.comeToRest();
  }

  /** All pages of a test share one: what one of them has begun must not reach the database of the next. */
  async comeToRest(): Promise<void> {
    for (let seen = -1; seen !== this.#requests || this.#underWay > 0; ) {
      seen = this.#requests;
      await new Promise((pass) => setTimeout(pass, 20));
    }
  }

  static get currentManager(): SyncService {
    return SyncDevice.#current.manager;
  }

  #endPage(): void {
    this.requestsLeft = 0;
    this.manager.startSync = () => undefined; // a page that is gone starts nothing any more
    this.manager.stopSync();
    this.synchronizer.stopConnectivityMonitor();
  }

  #openDatabase(): Database {
    return new Database(join(this.#folder, "klor.db"), Buffer.alloc(32, 1), () => {});
  }

  async #execute({ type, parameters = {}, callback }: Command): Promise<void> {
    this.#requests++;
    const answer = (response: object) => {
      setImmediate(() => {
        if (this.requestsLeft <= 0 && ["HTTP", "CONNECTIVITY"].includes(type)) return; // syncs would try again and again
        // a page without power is gone; here the next one would wait for what this one never hears
        const heard = this.requestsLeft > 0 ? response : { success: false, data: "The power is gone" };
        callback?.handler.call(callback.context, { headers: {}, parameters, ...heard });
      });
    };
    if (this.requestsLeft-- <= 0) return answer({});
    if (this.refused && JSON.stringify([type, parameters]).includes(this.refused)) {
      return answer({ success: false, data: "The device is busy" });
    }
    if (type === "SQL") answer(this.#runSql(parameters as unknown as SqlParameters));
    else if (type === "FILE") answer(this.#serveFile(parameters as unknown as FileCommand));
    else if (type === "HTTP") {
      this.#underWay++;
      answer(await this.#askOrg(parameters as unknown as HttpParameters));
      this.#underWay--;
    } else if (type === "CONNECTIVITY") answer({ success: true, data: String(this.isConnected) });
    else answer({ success: true, data: ANSWERS[type] });
  }

  #runSql({ query = "", queryArray, doRollBack }: SqlParameters): object {
    const statements = (queryArray.length > 0 ? queryArray : [query]).map((text) => ({ text }));
    try {
      return { success: true, data: this.#database.run(statements, doRollBack).records };
    } catch (error) {
      return { success: false, data: (error as Error).message };
    }
  }

  #serveFile(command: FileCommand): object {
    try {
      return { success: true, data: this.files.serve(command) };
    } catch (error) {
      return { success: false, data: (error as Error).message };
    }
  }

  async #askOrg({ url, method, headers, data }: HttpParameters): Promise<object> {
    if (!this.isConnected) return { success: false, data: "No connection" };
    try {
      const isPost = method !== "GET";
      const { status, body } = isPost ? await this.technician.post(url, data, headers) : await this.technician.get(url);
      const text = typeof body === "string" ? body : JSON.stringify(body);
      if (status < 300) return { success: true, data: text, status, headers };
      return { success: false, data: JSON.stringify({ ResponseBody: text, StatusCode: status }) };
    } catch (error) {
      return { success: false, data: (error as Error).message };
    }
  }
}

interface SqlParameters {
  query?: string;
  queryArray: string[];
  doRollBack: boolean;
}

interface HttpParameters {
  url: string;
  method: string;
  headers: Record<string, string>;
  data?: string;
}

/** Each opened page has a sync manager of its own. */
class CurrentManager extends Service {
  override getInstance(): object {
    return SyncDevice.currentManager;
  }
}
