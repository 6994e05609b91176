import { setTimeout as wait } from "node:timers/promises";
import { isLocalId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import type { OwnCode } from "#org/crm/own-code";
import { type Org, startOrg } from "#org/org";
import { Refusal } from "#org/refusal";
import { allManners } from "#org/switches/manners";
import { signIn, type Visitor } from "#org/testing/visitor";
import { RUNS, UPLOAD } from "../../syncservice/runs.ts";
import { Chance } from "../../testing/chance.ts";
import { LastTyped } from "../../testing/last-typed.ts";
import { Office } from "../../testing/office.ts";
import { USERNAME } from "../../testing/sync-device.ts";
import { CUSTOMER, LINE, ORDER, WorkingDevice } from "./working-device.ts";

/** Text fields of work orders into which people type. */
export const FIELDS = ["ZAVAZ__City__c", "ZAVAZ__Visit_Note__c"] as const;

export interface Order extends Partial<Record<(typeof FIELDS)[number], string>> {
  [field: string]: string | undefined;
  Id: string;
  street: string;
}

interface Answer {
  records: Record<string, string | null>[];
  nextRecordsUrl?: string;
}

const OWN = `FROM ${ORDER} WHERE OwnerId = '005000000000001AAA' ORDER BY Id`;
const LOGS = ["ClientSyncLog", "ClientSuccSyncLog", "ClientSyncConflict"];

/**
 * Three devices of one technician and a colleague at the office, who work on the same orders while connections are slow or
 * fail, batteries run empty, and syncs of all kinds run.
 */
export class RandomDay {
  readonly typed = new LastTyped();
  /** The streets of new orders, by which they can be told apart whatever their ids are. */
  readonly made = new Set<string>();
  /** Orders that must not come back. */
  readonly deleted = new Set<string>();
  /** Orders that the technician has deleted, and the org may want to keep. */
  readonly dropped = new Set<string>();
  /** What has happened, for whoever looks for a fault. */
  readonly diary: string[] = [];
  #count = 0;

  private constructor(
    private readonly org: Org,
    readonly devices: WorkingDevice[],
    private readonly office: Office,
    private readonly technician: Visitor,
    private readonly chance: Chance,
  ) {}

  static async start(seed: number): Promise<RandomDay> {
    const org = await startOrg();
    const chance = new Chance(seed);
    org.switches.manners = allManners.filter(() => chance.happens(0.3));
    org.switches.pageSize = chance.one([10, 100, 2000]);
    const devices: WorkingDevice[] = [];
    for (const name of ["tablet", "phone", "laptop"]) devices.push(await WorkingDevice.start(org, name));
    // in some offices the tablet tells the server of changed fields only; the others send whole records
    if (chance.happens(0.6)) devices[0]!.set("IPAD018_SET016", "true");
    for (const device of devices) device.set("PURGE_REC_OLDER_THAN", "30");
    return new RandomDay(org, devices, await Office.open(org), await signIn(org), chance);
  }

  async stop(): Promise<void> {
    for (const device of this.devices) device.stop();
    await this.org.stop();
  }

  nameOf({ Id, street }: Order): string {
    return this.made.has(street) ? street : Id;
  }

  async ordersAtOrg(): Promise<Order[]> {
    const q = `SELECT Id, ZAVAZ__Street__c, ${FIELDS} ${OWN}`;
    const records: Record<string, string | null>[] = [];
    let path: string | undefined = `/services/data/v24.0/query?${new URLSearchParams({ q })}`;
    while (path) {
      const { body }: { body: Answer } = await this.technician.get<Answer>(path);
      records.push(...body.records);
      path = body.nextRecordsUrl;
    }
    return records.map((record) => {
      const texts = FIELDS.map((field) => [field, record[field] ?? ""]);
      return { Id: record["Id"]!, street: record["ZAVAZ__Street__c"] ?? "", ...Object.fromEntries(texts) };
    });
  }

  ordersOn(device: WorkingDevice, where = "1 = 1"): Order[] {
    return device.read<Order>(
      `SELECT Id, ZAVAZ__Street__c AS street, ${FIELDS} FROM ${ORDER} WHERE ${where} ORDER BY Id`,
    );
  }

  /** Somebody works, or a device syncs. */
  async step(): Promise<void> {
    const device = this.chance.one(this.devices);
    await device.takeUp();
    if (this.chance.happens(0.5)) return this.#work(device);
    if (this.chance.happens(0.1)) await this.#workAtOffice();
    await this.decide(device);
    await this.#sync(device);
  }

  /** The technician says what shall become of refused changes, and sometimes goes on typing. */
  async decide(device: WorkingDevice, isLast = false): Promise<void> {
    // orders that the org knows may not be deleted, and those that are gone can't be brought back
    device.device.run(`UPDATE ClientSyncConflict SET override_flag = 'SERVER_OVERRIDE'
      WHERE operation = 'delete' OR operation = 'update' AND Id NOT IN (SELECT Id FROM ${ORDER})`);
    for (const order of this.ordersOn(device, "Id IN (SELECT Id FROM ClientSyncConflict)")) {
      const isGivingUp = isLast || this.chance.happens(0.5);
      const name = this.nameOf(order);
      const changed = FIELDS.filter((field) => changesOn(device, order.Id).includes(`"${field}"`));
      this.diary.push(`${device.name} ${isGivingUp ? "gives up" : "keeps"} ${changed} of ${name}`);
      if (isGivingUp && isLocalId(order.Id)) this.dropped.add(name);
      if (isGivingUp) this.typed.forget(name, changed);
      else for (const field of changed) this.typed.keep(name, field, order[field] ?? "");
      const givenUp = "CASE operation WHEN 'insert' THEN 'CLIENT_DELETE' ELSE 'SERVER_OVERRIDE' END";
      const decision = isGivingUp ? givenUp : "'CLIENT_OVERRIDE'";
      device.device.run(`UPDATE ClientSyncConflict SET override_flag = ${decision} WHERE Id = '${order.Id}'`);
      if (!isLast && this.chance.happens(0.3)) await this.#type(device, order);
    }
  }

  /** The technician works on while it runs, however slow it is, and whatever goes wrong. */
  async #sync(device: WorkingDevice): Promise<void> {
    const { switches } = this.org;
    const on = `clientudid:${device.name}`;
    if (this.chance.happens(0.2)) {
      switches.mishaps.push({ kind: this.chance.one(["cut", "answer lost", "busy"] as const), on, times: 1 });
    }
    if (this.chance.happens(0.3)) {
      // the org's own code stumbles over all that goes up, or over a part of it
      const times = 1 + Math.floor(this.chance.next() * 4);
      switches.mishaps.push({ kind: this.chance.one(["trigger fails", "service fails"] as const), on, times });
    }
    if (this.chance.happens(0.3)) this.org.ownCode.push(whileOthersSave(this.chance));
    if (this.chance.happens(0.2)) switches.objections = 1 + Math.floor(this.chance.next() * 4);
    switches.delay = this.chance.happens(0.7) ? this.chance.next() * 40 : 0;
    const isKilled = this.chance.happens(0.3);
    if (isKilled) device.device.requestsLeft = Math.floor(this.chance.next() * 150);
    const type = this.chance.happens(0.08) ? "PURGE" : this.chance.happens(0.05) ? "CONFIG" : "ONECALLSYNC";
    this.diary.push(`${device.name} begins ${type}`);
    const steps = type === "ONECALLSYNC" ? [...UPLOAD, ["SyncFetchUpdatedRecords"]] : RUNS[type]!;
    let isOver = false;
    const end = device.sync(structuredClone([...steps]), type).then(() => {
      isOver = true;
    });
    for (let turn = 0; !isOver && turn < 300 && device.device.requestsLeft > 0; turn++) {
      await wait(this.chance.next() * 25);
      if (isOver || !this.chance.happens(0.3)) continue;
      await (this.chance.happens(0.1) ? this.#workAtOffice() : this.#work(device));
    }
    if (isKilled) await device.restart();
    else await end;
    switches.mishaps.length = 0;
    switches.objections = 0;
    this.org.ownCode.length = 0;
    switches.delay = 0;
    this.diary.push(`${device.name} ${isKilled ? "was without power" : "has finished"}`, ...waitingOn(device));
  }

  /** Something that a technician does, most likely with what is new. It may fail when the power goes. */
  async #work(device: WorkingDevice): Promise<void> {
    const orders = this.ordersOn(device);
    const fresh = orders.filter(({ street }) => this.made.has(street));
    const order = this.chance.one(fresh.length > 0 && this.chance.happens(0.7) ? fresh : orders.slice(0, 6));
    const choice = this.chance.next();
    try {
      if (choice < 0.65) await this.#type(device, order);
      else if (choice < 0.7) await this.#delete(device, order);
      else if (choice < 0.85) await this.#makeOrder(device);
      else if (choice < 0.95) {
        await device.save(LINE, { ZAVAZ__Service_Order__c: order.Id, ZAVAZ__Line_Type__c: "Parts" }, order.Id);
      } else await device.delete(this.chance.one(device.read<Order>(`SELECT Id FROM ${LINE}`)).Id);
    } catch (reason) {
      this.diary.push(`${device.name} fails: ${reason}`);
    }
  }

  async #type(device: WorkingDevice, order: Order): Promise<void> {
    const [name, field] = [this.nameOf(order), this.chance.one(FIELDS)];
    const before = order[field] ?? "";
    const text = this.chance.happens(0.3)
      ? this.typed.correction(name, field, before)
      : `${device.name} ${++this.#count}`;
    this.typed.replace(name, field, before, text);
    await device.save(ORDER, { Id: order.Id, [field]: text });
    this.diary.push(`${device.name} types "${text}" over "${before}" into ${field} of ${name}`);
    if (text !== before) this.typed.note(name, field, text);
  }

  async #makeOrder(device: WorkingDevice): Promise<void> {
    const street = `${device.name} ${++this.#count}`;
    await device.save(ORDER, { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__Street__c: street });
    this.made.add(street);
    this.diary.push(`${device.name} makes ${street}`);
  }

  async #delete(device: WorkingDevice, order: Order): Promise<void> {
    const name = this.nameOf(order);
    this.dropped.add(name);
    this.typed.forget(name, FIELDS);
    const isUnknown = order.Id.includes("_local_") && !device.device.manager.getIsRunning();
    await device.delete(order.Id);
    if (isUnknown) this.deleted.add(name);
    this.diary.push(`${device.name} deletes ${name}`);
  }

  /** Somebody who is always online, and always right. */
  async #workAtOffice(): Promise<void> {
    const order = this.chance.one(await this.ordersAtOrg());
    const name = this.nameOf(order);
    if (this.chance.happens(0.15)) {
      await this.office.delete(ORDER, order.Id);
      this.deleted.add(name);
      this.diary.push(`The office deletes ${name}`);
      return;
    }
    const [field, text] = [this.chance.one(FIELDS), `office ${++this.#count}`];
    await this.office.change(ORDER, { Id: order.Id, [field]: text });
    this.typed.replace(name, field, order[field] ?? "", text);
    this.typed.note(name, field, text);
    this.diary.push(`The office types "${text}" into ${field} of ${name}`);
  }
}

/** Somebody else is just saving some of what the technician sends. */
function whileOthersSave(chance: Chance): OwnCode {
  return ({ object, crm }) => {
    const isSent = [ORDER, LINE].includes(object) && crm.user["Username"] === USERNAME;
    if (isSent && chance.happens(0.4)) throw new Refusal(400, "UNABLE_TO_LOCK_ROW, unable to obtain exclusive access");
    return undefined;
  };
}

/** The values that wait for upload, as they are logged. */
function changesOn(device: WorkingDevice, id: string): string {
  const logs = LOGS.slice(0, 2).map((log) => `SELECT new_values FROM ${log} WHERE Id = '${id}'`);
  return JSON.stringify(device.read(logs.join(" UNION ALL "))).replaceAll("\\", "");
}

function waitingOn(device: WorkingDevice): string[] {
  return LOGS.flatMap((log) => device.read(`SELECT * FROM ${log}`).map((row) => `  ${log}: ${JSON.stringify(row)}`));
}
