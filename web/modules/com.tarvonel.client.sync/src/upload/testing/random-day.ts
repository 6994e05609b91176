import { WRONG_CLOCKS } from "#modules/com.tarvonel.client.offline.sal.model/src/testing/own-clock";
import { insertInto } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { isLocalId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import { noteComputedFields } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/computed-fields";
import { WAITING_COUNTS } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/counted-fields";
import type { OwnCode } from "#org/crm/own-code";
import { type Org, startOrg } from "#org/org";
import { Refusal } from "#org/refusal";
import { allDialects } from "#org/switches/dialects";
import { signIn, type Visitor } from "#org/testing/visitor";
import { SYNCS, UPLOAD } from "../../syncs.ts";
import { Chance } from "../../testing/chance.ts";
import { LastTyped, type Texts } from "../../testing/last-typed.ts";
import { Office } from "../../testing/office.ts";
import { USERNAME } from "../../testing/sync-device.ts";
import { FIELDS, type Form, ORDERS, type Row, SHARED, type SharedForm } from "./forms.ts";
import { MACHINE, OrderParts } from "./order-parts.ts";
import { Visits } from "./visits.ts";
import { CUSTOMER, LINE, ORDER, WorkingDevice } from "./working-device.ts";

export interface Order extends Texts {
  Id: string;
  street: string;
  visits: string;
  total: string;
}

/** A record into which people type. */
interface Sheet {
  Id: string;
  name: string;
  row: Row;
  texts: Texts;
}

const COLUMNS = { street: "ZAVAZ__Street__c", visits: "ZAVAZ__Visit_Count__c", total: "ZAVAZ__Estimated_Total__c" };
const OWN = `FROM ${ORDER} WHERE OwnerId = '005000000000001AAA' ORDER BY Id`;
/** Whether only changed fields go up, or whole records. */
const MERGES_FIELDS = "IPAD018_SET016";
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
  /** Orders that the technician has deleted, but that the org may want to keep. */
  readonly dropped = new Set<string>();
  readonly parts: OrderParts;
  readonly visits = new Visits();
  /** What has happened, for anyone who looks for a fault. */
  readonly diary: string[] = [];
  #count = 0;
  /** Where a technician has typed last. */
  #edited?: { form: Form; name: string; field: string };

  private constructor(
    private readonly org: Org,
    readonly devices: WorkingDevice[],
    private readonly office: Office,
    private readonly technician: Visitor,
    private readonly chance: Chance,
  ) {
    this.parts = new OrderParts(technician);
  }

  static async start(seed: number): Promise<RandomDay> {
    const org = await startOrg();
    const chance = new Chance(seed);
    org.switches.dialects = allDialects.filter(() => chance.happens(0.3));
    org.switches.pageSize = chance.one([10, 100, 2000]);
    const devices: WorkingDevice[] = [];
    const more = [MACHINE, ...SHARED.map(({ object }) => object)];
    for (const name of ["tablet", "phone", "laptop"]) devices.push(await WorkingDevice.startAtNewOrg(org, name, more));
    const isMerging = chance.happens(0.5);
    org.switches.settings[MERGES_FIELDS] = String(isMerging);
    for (const device of devices) {
      // some devices don't know the office's present setting yet
      device.set(MERGES_FIELDS, String(chance.happens(0.8) ? isMerging : !isMerging));
      device.set("PURGE_REC_OLDER_THAN", "30");
    }
    const day = new RandomDay(org, devices, await Office.open(org), await signIn(org), chance);
    for (const form of SHARED) await day.#share(form);
    for (const { Id, visits } of await day.ordersAtOrg()) day.visits.begin(Id, Number(visits));
    return day;
  }

  async stop(): Promise<void> {
    for (const device of this.devices) device.stop();
    await this.org.stop();
  }

  nameOf({ Id, street }: Order): string {
    return this.made.has(street) ? street : Id;
  }

  async ordersAtOrg(): Promise<Order[]> {
    const records = await this.technician.query<Row>(`SELECT Id, ${Object.values(COLUMNS)}, ${FIELDS} ${OWN}`);
    return records.map(orderOf);
  }

  ordersOn(device: WorkingDevice): Order[] {
    return device.read<Row>(`SELECT * FROM ${ORDER} ORDER BY Id`).map(orderOf);
  }

  /** The texts at the org in the fields into which people type, by the names of the records. */
  async textsAtOrg(): Promise<Map<string, Texts>> {
    const sheets = (await Promise.all([ORDERS, ...SHARED].map((form) => this.#sheetsAtOrg(form)))).flat();
    return new Map(sheets.map(({ name, texts }) => [name, texts]));
  }

  /** Somebody works, or a device syncs. */
  async step(): Promise<void> {
    const device = this.chance.one(this.devices);
    await device.takeUp();
    if (this.chance.happens(0.1)) this.#setClock(device);
    if (this.chance.happens(0.15)) return this.#breakOff(device);
    if (this.chance.happens(0.45)) return this.#work(device);
    if (this.chance.happens(0.4)) await this.#workAtOffice();
    await this.decide(device);
    await this.#sync(device);
  }

  /** The technician decides what becomes of refused changes, and sometimes goes on typing. */
  async decide(device: WorkingDevice, isLast = false): Promise<void> {
    const forms = [ORDERS, ...SHARED].map(({ object }) => `SELECT Id FROM ${object}`).join(" UNION ");
    // deleted records can't be brought back, and a refused deletion can only be tried again
    const isInsisting = !isLast && this.chance.happens(0.3);
    device.device.run(`UPDATE ClientSyncConflict SET override_flag = '${isInsisting ? "CLIENT" : "SERVER"}_OVERRIDE'
      WHERE operation = 'delete'`);
    device.device.run(`UPDATE ClientSyncConflict SET override_flag = 'SERVER_OVERRIDE'
      WHERE operation = 'update' AND Id NOT IN (${forms})`);
    for (const form of [ORDERS, ...SHARED]) {
      const refused = "Id IN (SELECT Id FROM ClientSyncConflict WHERE operation <> 'delete')";
      for (const sheet of this.#sheetsOn(device, form, refused)) await this.#decideOn(device, form, sheet, isLast);
    }
  }

  async #decideOn(device: WorkingDevice, form: Form, sheet: Sheet, isLast: boolean): Promise<void> {
    const { Id, name, texts } = sheet;
    const isGivingUp = isLast || this.chance.happens(0.5);
    const changed = changedOn(device, form, Id);
    this.diary.push(`${device.name} ${isGivingUp ? "gives up" : "keeps"} ${changed} of ${name}`);
    if (isGivingUp && isLocalId(Id)) this.dropped.add(name);
    if (isGivingUp) {
      this.typed.forget(name, changed);
      this.visits.forget(name);
    } else for (const field of changed) this.typed.keep(name, field, texts[field] ?? "");
    const givenUp = "CASE operation WHEN 'insert' THEN 'CLIENT_DELETE' ELSE 'SERVER_OVERRIDE' END";
    const decision = isGivingUp ? givenUp : "'CLIENT_OVERRIDE'";
    device.device.run(`UPDATE ClientSyncConflict SET override_flag = ${decision} WHERE Id = '${Id}'`);
    if (isLast || !this.chance.happens(0.3)) return;
    await this.#type(device, form, sheet);
    if (isGivingUp) return;
    const [corrected] = this.#sheetsOn(device, form, `Id = '${Id}'`); // what they insist on by now
    for (const field of changed) this.typed.keep(name, field, corrected?.texts[field] ?? "");
  }

  /** Runs a sync. The technician works on meanwhile, however slow it is, and whatever goes wrong. */
  async #sync(device: WorkingDevice): Promise<void> {
    const { switches } = this.org;
    const on = `clientudid:${device.name}`;
    if (this.chance.happens(0.4)) {
      const kind = this.chance.one(["cut", "answer lost", "answer lost", "busy"] as const);
      // the first request of a sync only asks for something
      const place = this.chance.happens(0.7) ? new RegExp(`PUT_.*${on}`) : on;
      switches.mishaps.push({ kind, on: place, times: 1 });
    }
    if (this.chance.happens(0.3)) {
      // the org's own code fails over everything that goes up, or over a part of it
      const times = 1 + Math.floor(this.chance.next() * 4);
      switches.mishaps.push({ kind: this.chance.one(["trigger fails", "service fails"] as const), on, times });
    }
    if (this.chance.happens(0.3)) this.org.ownCode.push(whileOthersSave(this.chance));
    if (this.chance.happens(0.3)) this.org.ownCode.push(keepingLines(this.chance));
    if (this.chance.happens(0.2)) switches.objections = 1 + Math.floor(this.chance.next() * 4);
    switches.delay = this.chance.happens(0.7) ? this.chance.next() * 15 : 0;
    const isKilled = this.chance.happens(0.3);
    if (isKilled && this.chance.happens(0.4)) device.device.lastWords = "PUT_";
    else if (isKilled) device.device.requestsLeft = Math.floor(this.chance.next() * 150);
    // after a lost answer, a colleague's visit would be taken for the technician's
    const isHeard = !isKilled && switches.mishaps.length === 0;
    const { technician } = device.device;
    const { post } = technician;
    if (isHeard && this.chance.happens(0.3)) this.#countAtArrival(device);
    const type = this.chance.happens(0.08) ? "PURGE" : this.chance.happens(0.05) ? "CONFIG" : "ONECALLSYNC";
    this.diary.push(`${device.name} begins ${type}`);
    const steps = type === "ONECALLSYNC" ? [...UPLOAD, ["SyncFetchUpdatedRecords"]] : SYNCS[type]!;
    let isOver = false;
    const end = device.sync(structuredClone([...steps]), type).then(() => {
      isOver = true;
    });
    const isIdle = () => isOver || device.device.requestsLeft <= 0;
    for (let turns = Math.floor(this.chance.next() * 10); turns > 0; turns--) {
      await device.device.letPass(this.chance.next() * 60, isIdle);
      if (isIdle()) break;
      if (this.chance.happens(0.05)) this.#setClock(device);
      await (this.chance.happens(0.2) ? this.#workAtOffice() : this.#work(device));
    }
    await device.device.letPass(Number.POSITIVE_INFINITY, isIdle);
    if (isKilled) await this.#goOnAfterCut(device);
    else await end;
    technician.post = post;
    switches.mishaps.length = 0;
    switches.objections = 0;
    this.org.ownCode.length = 0;
    switches.delay = 0;
    this.diary.push(`${device.name} ${isKilled ? "was without power" : "has finished"}`, ...waitingOn(device));
    const unheard = `Id IN (${WAITING_COUNTS} AND sent = 'true')`;
    for (const { name } of this.#sheetsOn(device, ORDERS, unheard)) this.visits.forget(name);
  }

  /** Somebody at the office counts the same visits as the device, in the moment in which its next upload arrives. */
  #countAtArrival(device: WorkingDevice): void {
    const { technician } = device.device;
    const { post } = technician;
    technician.post = async (path, body, headers) => {
      if (String(body).includes('"PUT_UPDATE"')) {
        technician.post = post;
        for (const { Id, name } of this.#sheetsOn(device, ORDERS, `Id IN (${WAITING_COUNTS})`)) {
          const order = (await this.ordersAtOrg()).find((each) => each.Id === Id);
          if (!order) continue;
          await this.office.change(ORDER, { Id, [COLUMNS.visits]: Number(order.visits) + 1 });
          this.visits.noteOthers(name);
          this.diary.push(`The office counts a visit of ${name}`);
        }
      }
      return post<never>(path, body, headers);
    };
  }

  /** The device starts again, and often the technician changes a new order that the org may have received already. */
  async #goOnAfterCut(device: WorkingDevice): Promise<void> {
    await device.restart();
    await device.takeUp();
    const unheard = this.#sheetsOn(device, ORDERS, "Id LIKE '%_local_%'");
    if (unheard.length > 0 && this.chance.happens(0.7)) await this.#type(device, ORDERS, this.chance.one(unheard));
  }

  #setClock({ device, name }: WorkingDevice): void {
    const ahead = this.chance.one(WRONG_CLOCKS);
    device.setClock(ahead);
    this.diary.push(`The clock of the ${name} is fast by ${ahead / 60_000} minutes`);
  }

  /** The power goes in the middle of a change. */
  async #breakOff(device: WorkingDevice): Promise<void> {
    device.device.requestsLeft = Math.floor(this.chance.next() * 6);
    await this.#work(device);
    await device.restart();
    this.diary.push(`${device.name} was without power during a change`, ...waitingOn(device));
  }

  /** The technician does something, most likely with a new order. It may fail when the power goes. */
  async #work(device: WorkingDevice): Promise<void> {
    const orders = this.#sheetsOn(device, ORDERS);
    const fresh = orders.filter(({ row }) => this.made.has(String(row[COLUMNS.street])));
    const order = this.chance.one(fresh.length > 0 && this.chance.happens(0.7) ? fresh : orders.slice(0, 6));
    const choice = this.chance.next();
    try {
      if (choice < 0.45) await this.#type(device, ORDERS, order);
      else if (choice < 0.6) await this.#typeIntoShared(device);
      else if (choice < 0.65) await this.#delete(device, order);
      else if (choice < 0.75) await this.#makeOrder(device);
      else if (choice < 0.8) await this.#countVisit(device, order);
      else if (choice < 0.95) await this.#makePart(device, order);
      else await this.#deleteLine(device);
    } catch (reason) {
      this.diary.push(`${device.name} fails: ${reason}`);
    }
  }

  async #type(device: WorkingDevice, form: Form, { Id, name, row, texts }: Sheet): Promise<void> {
    const field = this.chance.one(form.fields);
    const before = texts[field] ?? "";
    const text = this.chance.happens(0.3)
      ? this.typed.correction(name, field, before)
      : `${device.name} ${++this.#count}`;
    const total = form === ORDERS && !isLocalId(Id) && this.chance.happens(0.3) ? ++this.#count : undefined;
    this.typed.replace(name, field, before, text);
    await device.save(form.object, {
      Id,
      ...form.withText(row, field, text),
      ...(total !== undefined && { [COLUMNS.total]: total }),
    });
    this.diary.push(`${device.name} types "${text}" over "${before}" into ${field} of ${name}`);
    if (text !== before) this.typed.note(name, field, text);
    this.#edited = { form, name, field };
    // a formula of the page has filled in the total
    if (total !== undefined) {
      await noteComputedFields({ recordId: Id, processId: "EDIT", values: { [COLUMNS.total]: total } });
    }
  }

  async #typeIntoShared(device: WorkingDevice): Promise<void> {
    const form = this.chance.one(SHARED);
    const [sheet] = this.#sheetsOn(device, form);
    if (sheet) await this.#type(device, form, sheet);
  }

  async #countVisit(device: WorkingDevice, { Id, name }: Sheet): Promise<void> {
    await this.visits.count(device, Id, name);
    this.diary.push(`${device.name} counts a visit of ${name}`);
  }

  async #makePart(device: WorkingDevice, order: Sheet): Promise<void> {
    const part = `${device.name} ${++this.#count}`;
    if (this.chance.happens(0.3)) await this.parts.makeAppointment(device, part, order);
    else await this.parts.makeLine(device, part, order, this.chance.happens(0.4));
    this.diary.push(`${device.name} makes ${part} at ${order.name}`);
  }

  async #deleteLine(device: WorkingDevice): Promise<void> {
    const { Id } = this.chance.one(device.read<Order>(`SELECT Id FROM ${LINE}`));
    const name = await this.parts.deleteLine(device, Id, isUnknown(device, Id));
    this.diary.push(`${device.name} deletes the line ${name || Id}`);
  }

  async #makeOrder(device: WorkingDevice): Promise<void> {
    const street = `${device.name} ${++this.#count}`;
    await device.save(ORDER, { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__Street__c: street });
    this.made.add(street);
    this.diary.push(`${device.name} makes ${street}`);
  }

  async #delete(device: WorkingDevice, { Id, name }: Sheet): Promise<void> {
    this.dropped.add(name);
    this.typed.forget(name, FIELDS);
    this.visits.forget(name);
    const isForGood = isUnknown(device, Id);
    await device.delete(Id);
    if (isForGood) this.deleted.add(name);
    this.diary.push(`${device.name} deletes ${name}`);
  }

  /**
   * Somebody at the office changes or deletes a record, often the one on which a technician is working. They are always online,
   * and their changes always replace others.
   */
  async #workAtOffice(): Promise<void> {
    const same = this.chance.happens(0.7) ? this.#edited : undefined;
    const form = same?.form ?? (this.chance.happens(0.3) ? this.chance.one(SHARED) : ORDERS);
    const sheets = await this.#sheetsAtOrg(form);
    const { Id, name, row, texts } = sheets.find((sheet) => sheet.name === same?.name) ?? this.chance.one(sheets);
    if (form === ORDERS && this.chance.happens(0.15)) {
      await this.office.delete(ORDER, Id);
      this.deleted.add(name);
      this.diary.push(`The office deletes ${name}`);
      return;
    }
    const [field, text] = [same?.field ?? this.chance.one(form.fields), `office ${++this.#count}`];
    // the change is made on top of whatever a device has brought there since the record was read
    const goOn: OwnCode = ({ record, before, crm }) => {
      const isTheirs = record.Id === Id && crm.user["Username"] !== USERNAME;
      if (isTheirs) Object.assign(record, form.withText(before as Row, field, text));
      return undefined;
    };
    this.org.ownCode.push(goOn);
    await this.office.change(form.object, { Id, ...form.withText(row, field, text) });
    this.org.ownCode.splice(this.org.ownCode.indexOf(goOn), 1);
    this.typed.replace(name, field, texts[field] ?? "", text);
    this.typed.note(name, field, text);
    this.diary.push(`The office types "${text}" into ${field} of ${name}`);
  }

  /** Puts a shared record on all devices, with only some of its fields: the rest comes with the next sync. */
  async #share({ object, Id, columns }: SharedForm): Promise<void> {
    const [record] = await this.technician.query<Row>(`SELECT Id, ${columns} FROM ${object} WHERE Id = '${Id}'`);
    const values = Object.fromEntries(["Id", ...columns].map((column) => [column, record![column] ?? ""]));
    for (const { device } of this.devices) device.run(insertInto<string>(object, values));
  }

  #sheetsOn(device: WorkingDevice, form: Form, where = "1 = 1"): Sheet[] {
    const rows = device.read<Row>(`SELECT * FROM ${form.object} WHERE ${where} ORDER BY Id`);
    return rows.map((row) => this.#sheetOf(form, row));
  }

  async #sheetsAtOrg(form: Form): Promise<Sheet[]> {
    const columns = ["Id", ...form.columns, ...(form === ORDERS ? [COLUMNS.street] : [])];
    const rows = "Id" in form ? `FROM ${form.object} WHERE Id = '${form.Id}'` : OWN;
    return (await this.technician.query<Row>(`SELECT ${columns} ${rows}`)).map((row) => this.#sheetOf(form, row));
  }

  #sheetOf(form: Form, row: Row): Sheet {
    const name = form === ORDERS ? this.nameOf(orderOf(row)) : form.object;
    return { Id: row["Id"]!, name, row, texts: form.textsIn(row) };
  }
}

function orderOf(row: Row): Order {
  const [visits, total] = [COLUMNS.visits, COLUMNS.total].map((column) => String(Number(row[column] ?? 0)));
  const texts = FIELDS.map((field) => [field, row[field] ?? ""]);
  return {
    Id: row["Id"]!,
    street: row[COLUMNS.street] ?? "",
    visits: visits!,
    total: total!,
    ...Object.fromEntries(texts),
  };
}

/** Whether the org doesn't know a record, and will never get it if it is deleted now. */
function isUnknown({ device }: WorkingDevice, id: string): boolean {
  return id.includes("_local_") && !device.manager.getIsRunning();
}

/** Refuses some of the technician's records, as if somebody else were just saving them. */
function whileOthersSave(chance: Chance): OwnCode {
  return ({ object, crm }) => {
    const isSent = [ORDER, LINE].includes(object) && crm.user["Username"] === USERNAME;
    if (isSent && chance.happens(0.4)) throw new Refusal(400, "UNABLE_TO_LOCK_ROW, unable to obtain exclusive access");
    return undefined;
  };
}

/** Refuses to delete some lines, perhaps only for the moment. */
function keepingLines(chance: Chance): OwnCode {
  return ({ object, record, before, crm }) => {
    const isDeleted = object === LINE && record["IsDeleted"] && before && crm.user["Username"] === USERNAME;
    if (isDeleted && chance.happens(0.6)) throw new Refusal(400, "This line stays");
    return undefined;
  };
}

/** The fields of a record whose changed texts wait for upload. */
function changedOn(device: WorkingDevice, form: Form, id: string): string[] {
  const logs = LOGS.slice(0, 2).map((log) => `SELECT old_values, new_values FROM ${log} WHERE Id = '${id}'`);
  const changes = device.read<{ old_values: string; new_values: string }>(logs.join(" UNION ALL "));
  const versions = changes.map((change) =>
    [change.old_values, change.new_values].map((values) => form.textsIn(JSON.parse(values || "{}"))),
  );
  const isChanged = (field: string) =>
    versions.some(([before, after]) =>
      form === ORDERS ? field in before! || field in after! : before![field] !== after![field],
    );
  return form.fields.filter(isChanged);
}

function waitingOn(device: WorkingDevice): string[] {
  return LOGS.flatMap((log) => device.read(`SELECT * FROM ${log}`).map((row) => `  ${log}: ${JSON.stringify(row)}`));
}
