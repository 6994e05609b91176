import { KLOR } from "#lib/utils";
import { sqlLiteral } from "#lib/utils/sql-literal";
import type { DataRecord } from "#modules/com.tarvonel.client.data/src/impl";
import { emptyDevice } from "#modules/com.tarvonel.client.offline.sal.model/src/testing/empty-device";
import { Data, type ObjectDescribe, type RecordData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import type { StoredRow } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/writing/compare-rows";
import {
  SetupTableIdPrefixExtension,
  SetupTableInDBExtension,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/object-maps";
import { rememberRow } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/records/row-as-read";
import { insertInto } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { allIdsOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import type { Org } from "#org/org";
import { signIn } from "#org/testing/visitor";
import type { RunState, SyncType } from "../../api.ts";
import { SQLSchema } from "../../sqlschema.ts";
import { UPLOAD } from "../../syncs.ts";
import { SyncDevice, USERNAME } from "../../testing/sync-device.ts";
import { InterruptedRenamingExtension } from "../interrupted-renaming.ts";

export const ORDER = "ZAVAZ__Service_Order__c";
export const LINE = "ZAVAZ__Service_Order_Line__c";
/** Every order needs one. */
export const CUSTOMER = "001000000000001AAA";
const OBJECTS = ["Account", "Contact", ORDER, LINE, "Event"];

/** A device in the middle of a technician's day: it knows its objects, and holds what the org wants it to hold. */
export class WorkingDevice {
  /** For each record, what the page that created it knows about it. These pages stay open. */
  readonly #pages = new Map<string, DataRecord["attributes"]>();

  private constructor(
    readonly device: SyncDevice,
    readonly name: string,
  ) {}

  /** `more` are objects that only some technicians work with. */
  static async start(org: Org, name = "device-1", more: readonly string[] = []): Promise<WorkingDevice> {
    const device = await SyncDevice.start(org);
    for (const statement of emptyDevice()) device.run(statement);
    const technician = await signIn(org, USERNAME);
    for (const object of [...OBJECTS, ...more]) {
      const { body } = await technician.get<ObjectDescribe>(`/services/data/v60.0/sobjects/${object}/describe`);
      SQLSchema.addSObjectSchema(body as never);
      device.run(`DROP TABLE IF EXISTS ${object}`);
      device.run(SQLSchema.getCreateQuery(object));
      device.run(`DELETE FROM SFObjectDescribe WHERE object_name = '${object}'`);
      const [object_describe, key_prefix] = [JSON.stringify(body), body["keyPrefix"] as string];
      device.run(insertInto("SFObjectDescribe", { object_name: object, object_describe, key_prefix, label: object }));
    }
    const working = new WorkingDevice(device, name);
    await working.takeUp();
    await working.sync();
    return working;
  }

  /** What a device holds after a first sync with an org that nobody has changed yet, by kind of device. */
  static readonly #filled = new Map<string, Buffer>();

  /**
   * Starts a device in the same way at a new org. Only the first device of its kind syncs, the others get a copy of its data.
   */
  static async startAtNewOrg(org: Org, name = "device-1", more: readonly string[] = []): Promise<WorkingDevice> {
    const kind = JSON.stringify([name, more]);
    const filled = WorkingDevice.#filled.get(kind);
    if (!filled) {
      const first = await WorkingDevice.start(org, name, more);
      WorkingDevice.#filled.set(kind, first.device.copy());
      return first;
    }
    const working = new WorkingDevice(await SyncDevice.start(org), name);
    working.device.takeOver(filled);
    await working.takeUp();
    return working;
  }

  /** Changes a setting of the configuration. */
  set(setting_id: string, value: string): void {
    this.device.run(insertInto("MobileDeviceSettings", { setting_id, value }));
  }

  /** The power fails, and the application starts again. Before that, work that the old page has begun is finished. */
  async restart(): Promise<void> {
    await this.device.losePower();
    this.device.restart();
    for (const object of OBJECTS) delete SQLSchema.tables[object]; // the new page describes them as it needs them
  }

  /** Makes the application run on this device from now on. */
  async takeUp(): Promise<void> {
    this.device.openPage();
    this.device.application.getUserInfo = () => ({ UserId: "005000000000001AAA" });
    KLOR.getClient().addApplicationParameter("client-uuid", this.name);
    await new SetupTableInDBExtension().perform();
    await new SetupTableIdPrefixExtension().perform();
    await new InterruptedRenamingExtension().perform();
  }

  /** Returns whether the run has succeeded. */
  async sync(
    eventConfig = structuredClone([...UPLOAD]),
    type: SyncType = "ONECALLSYNC",
    state?: RunState,
  ): Promise<boolean> {
    const outcome = new Promise<boolean>((resolve) => {
      this.device.application.bind("SYNC_COMPLETED", () => resolve(true));
      this.device.application.bind("SYNC_FAILED", () => resolve(false));
    });
    const end = this.device.hears("SYNC_STOPPED");
    this.device.manager.startSync({ type, eventConfig, state });
    await end;
    await this.device.comeToRest();
    return outcome;
  }

  /** Saves as screens do. Returns the record's id. */
  async save(type: string, values: RecordData, parentId?: string): Promise<string> {
    const ids = values.Id ? allIdsOf(values.Id) : [];
    const [row] = this.device.read<StoredRow>(`SELECT * FROM ${type} WHERE Id IN (${sqlLiteral(ids)})`);
    const attributes = (!row && ids.map((id) => this.#pages.get(id)).find((page) => page)) || {};
    const data: RecordData = { ...row, ...values, attributes };
    if (row) rememberRow({ attributes }, row);
    const { isInsert, change } = await Data.writeRecord({ data, type, parentId });
    if (isInsert) this.#pages.set(data.Id!, attributes);
    if (change) await Data.writeSyncRecords(isInsert ? [change] : [], isInsert ? [] : [change]);
    return data.Id!;
  }

  async delete(Id: string, parentId?: string): Promise<void> {
    const change = await Data.deleteRecord({ Id, parentId });
    await Data.writeSyncRecords([], [], [change]);
  }

  read<Row = Record<string, unknown>>(select: string): Row[] {
    return this.device.read<Row>(select);
  }

  stop(): void {
    this.device.stop();
  }
}
