import { SyncData } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/sync-data";
import { DeleteRecords } from "#modules/com.tarvonel.client.asterwell.offline.model/src/operations/delete-records";
import { ask } from "#modules/com.tarvonel.client.mvc/src/testing/ask";
import { WRONG_CLOCKS } from "#modules/com.tarvonel.client.offline.sal.model/src/testing/own-clock";
import { Chance } from "#modules/com.tarvonel.client.sync/src/testing/chance";
import { LastTyped, type Texts } from "#modules/com.tarvonel.client.sync/src/testing/last-typed";
import { Office } from "#modules/com.tarvonel.client.sync/src/testing/office";
import { type Org, startOrg } from "#org/org";
import { allDialects } from "#org/switches/dialects";
import { signIn, type Visitor } from "#org/testing/visitor";
import { ExplorerDevice } from "../../testing/explorer-device.ts";

export const PLACE = "ZAVAZ__Site__c";
export const MACHINE = "ZAVAZ__Installed_Product__c";
/** The field with a machine's place. */
const SITE = "ZAVAZ__Site__c";

/** The text fields that people type into. */
const FIELDS: Record<string, readonly string[]> = {
  [PLACE]: ["ZAVAZ__Street__c", "ZAVAZ__City__c"],
  [MACHINE]: ["ZAVAZ__Serial_Lot_Number__c", "ZAVAZ__Product_Name__c"],
};

/** A place or machine with its texts and its place. */
export interface Thing extends Texts {
  Id: string;
  name: string;
  /** The name of the place that it belongs to. */
  place?: string;
}

/**
 * A technician with a stand-alone explorer and a colleague in the office, who work on the same places while connections are
 * slow or fail, the battery runs out, and syncs run.
 */
export class RandomDay {
  readonly typed = new LastTyped();
  /** The names of new places and machines, none of which may get lost. */
  readonly made = new Set<string>();
  /** New machines that must not come back. */
  readonly deleted: string[] = [];
  /** Fields that the office has changed, each with its record. The technician may only be asked about these. */
  readonly #shared = new Set<string>();
  /** Everything that has happened, to help find a fault. */
  readonly diary: string[] = [];
  readonly #chance: Chance;
  #count = 0;
  /** Where the technician has typed last. */
  #edited?: { object: string; name: string; field: string };

  private constructor(
    private readonly org: Org,
    readonly device: ExplorerDevice,
    private readonly office: Office,
    private readonly technician: Visitor,
    private readonly seed: number,
  ) {
    this.#chance = new Chance(seed);
  }

  static async start(seed: number): Promise<RandomDay> {
    const org = await startOrg();
    org.switches.dialects = allDialects.filter((_, index) => (seed >> index) % 2 === 1);
    org.switches.forgetsLocalIds = seed % 2 === 0; // the explorer then has to find out itself which records have arrived
    const device = await ExplorerDevice.start(org);
    await device.sync({ type: "initial", IBs: ["a0I000000000001EAA"] });
    return new RandomDay(org, device, await Office.open(org), await signIn(org), seed);
  }

  async stop(): Promise<void> {
    this.device.stop();
    await this.org.stop();
  }

  async atOrg(object: string): Promise<Thing[]> {
    const above = object === PLACE ? "ZAVAZ__Parent__r" : "ZAVAZ__Site__r";
    const q = `SELECT Id, Name, ${above}.Name, ${FIELDS[object]} FROM ${object} ORDER BY Id`;
    const path = `/services/data/v60.0/query?${new URLSearchParams({ q })}`;
    const { body } = await this.technician.get<{ records: Record<string, unknown>[] }>(path);
    return body.records.map((record) =>
      thingOf(object, { ...record, place: (record[above] as { Name: string } | null)?.Name }),
    );
  }

  onDevice(object: string, where = "1 = 1"): Thing[] {
    const above = object === PLACE ? "ZAVAZ__Parent__c" : "ZAVAZ__Site__c";
    const place = `(SELECT Name FROM ${PLACE} AS above WHERE above.Id = own.${above}) AS place`;
    return this.device
      .read(`SELECT *, ${place} FROM ${object} AS own WHERE ${where} ORDER BY Id`)
      .map((row) => thingOf(object, row));
  }

  async step(): Promise<void> {
    if (this.#chance.happens(0.1)) this.#setClock();
    if (this.#chance.happens(0.15)) return this.#breakOff();
    if (this.#chance.happens(0.5)) return this.#work();
    if (this.#chance.happens(0.3)) await this.#workAtOffice();
    await this.decide();
    await this.#sync();
  }

  /**
   * If others have changed the same field, the technician chooses one of the versions. That is only about this field: everything
   * else that they have typed must arrive. Records that the org has refused are sent again.
   */
  async decide(): Promise<void> {
    for (const object of [PLACE, MACHINE]) await this.#decideAbout(object);
  }

  async #decideAbout(object: string): Promise<void> {
    const disputed = this.onDevice(
      object,
      "Id IN (SELECT Id FROM ClientSyncConflict WHERE Type = 'conflict' AND Action = '')",
    );
    if (disputed.length === 0) return;
    const there = new Map((await this.atOrg(object)).map((thing) => [thing.Id, thing]));
    for (const { Id, name, ...values } of disputed) {
      const [question] = this.device.read<{ Value: string }>(
        `SELECT Value FROM ClientCache WHERE Key = 'Disputed.${Id}'`,
      );
      const asked = Object.keys(JSON.parse(question!.Value));
      if (asked.length === 0 || !asked.every((field) => this.#shared.has(`${Id} ${field}`))) {
        throw new Error(`The technician is asked about ${asked} of ${name}, which nobody else has changed`);
      }
      const isOwn = this.#chance.happens(0.4);
      this.diary.push(`${isOwn ? "prefers his own version of" : "follows the org in"} ${name}`);
      const Action = isOwn ? "CLIENT_OVERRIDE" : "SERVER_OVERRIDE";
      this.device.run(`UPDATE ClientSyncConflict SET Action = '${Action}' WHERE Id = '${Id}' AND Type = 'conflict'`);
      const orgs = there.get(Id)!;
      for (const field of [...FIELDS[object]!, "place"] as const) {
        if (!asked.includes(field === "place" ? SITE : field)) continue;
        this.typed.keep(name, field, (isOwn ? values : orgs)[field] ?? "");
      }
    }
  }

  /** The technician keeps working during the sync, however slow it is and whatever goes wrong. */
  async #sync(): Promise<void> {
    const { switches } = this.org;
    const kinds = ["cut", "answer lost", "busy", "broken", "trigger fails", "service fails"] as const;
    if (this.#chance.happens(0.4)) {
      const on = this.#chance.happens(0.6) ? "insertRecords" : "GearlensServiceIntf";
      switches.mishaps.push({ kind: this.#chance.one(kinds), on, times: 1 + Math.floor(this.#chance.next() * 3) });
    }
    switches.delay = this.#chance.happens(0.7) ? this.#chance.next() * 20 : 0;
    this.device.choice = this.#chance.happens(0.5) ? "onRetry" : "onCancel";
    const isKilled = this.#chance.happens(0.3);
    if (isKilled && this.#chance.happens(0.4)) this.device.lastWords = "insertRecords";
    else if (isKilled) this.device.requestsLeft = Math.floor(this.#chance.next() * 120);
    this.diary.push(`begins a sync${isKilled ? " without much power" : ""} ${JSON.stringify(switches.mishaps)}`);
    let isOver = false;
    const end = this.device.sync({ type: "incremental" }).then(({ type }) => {
      isOver = true;
      this.diary.push(`sync ${type}`);
    });
    const isIdle = () => isOver || this.device.requestsLeft <= 0;
    for (let turns = Math.floor(this.#chance.next() * 10); turns > 0; turns--) {
      await this.device.letPass(this.#chance.next() * 40, isIdle);
      if (isIdle()) break;
      if (this.#chance.happens(0.05)) this.#setClock();
      await (this.#chance.happens(0.2) ? this.#workAtOffice() : this.#work());
    }
    await this.device.letPass(Number.POSITIVE_INFINITY, isIdle);
    if (isKilled) {
      await this.device.losePower();
      this.device.restart();
      this.diary.push("was without power");
    } else await end;
    switches.mishaps.length = 0;
    switches.delay = 0;
    for (const log of ["ClientSyncLog", "ClientSyncConflict"]) {
      this.diary.push(...this.device.read(`SELECT * FROM ${log}`).map((row) => `  ${log}: ${JSON.stringify(row)}`));
    }
  }

  #setClock(): void {
    const ahead = this.#chance.one(WRONG_CLOCKS);
    this.device.setClock(ahead);
    this.diary.push(`the clock is fast by ${ahead / 60_000} minutes`);
  }

  /** The power goes in the middle of a change. */
  async #breakOff(): Promise<void> {
    this.device.requestsLeft = Math.floor(this.#chance.next() * 6);
    await this.#work();
    await this.device.losePower();
    this.device.restart();
    this.diary.push("was without power during a change");
  }

  /** Makes one change, which may fail if the power does. */
  async #work(): Promise<void> {
    const place = this.#chance.one(this.onDevice(PLACE).slice(-8));
    const machine = () => this.#chance.one(this.onDevice(MACHINE).slice(-8));
    const choice = this.#chance.next();
    try {
      if (choice < 0.4) await this.#type(PLACE, place);
      else if (choice < 0.6) await this.#type(MACHINE, machine());
      else if (choice < 0.75) await this.#make(PLACE, place, { ZAVAZ__Parent__c: place.Id });
      else if (choice < 0.9) await this.#make(MACHINE, place, { ZAVAZ__Site__c: place.Id });
      else if (choice < 0.95) await this.#move(this.#chance.one(this.onDevice(MACHINE)), place);
      else await this.#delete(this.#chance.one(this.onDevice(MACHINE).slice(-3)));
    } catch (reason) {
      this.diary.push(`fails: ${reason}`);
    }
  }

  /** Some texts are emptied, and some get an earlier text again. */
  async #type(objectName: string, { Id, name, ...texts }: Thing): Promise<void> {
    const field = this.#chance.one(FIELDS[objectName]!);
    const before = texts[field] ?? "";
    const text = this.#chance.happens(0.2) ? this.typed.correction(name, field, before) : this.#newText("typed");
    this.typed.replace(name, field, before, text);
    await SyncData.writeRecords([{ objectName, operation: "update", values: { Id, [field]: text } }]);
    this.typed.note(name, field, text);
    this.#edited = { object: objectName, name, field };
    this.diary.push(`types "${text}" into ${field} of ${name}`);
  }

  async #make(objectName: string, place: Thing, values: Record<string, string>): Promise<void> {
    const Name = `${objectName === PLACE ? "Hall" : "Pump"} ${++this.#count}`;
    const Id = `${objectName === PLACE ? "a0S" : "a0I"}_local_${this.seed}_${this.#count}`;
    await SyncData.writeRecords([{ objectName, operation: "insert", values: { Id, Name, ...values } }]);
    this.made.add(Name);
    this.typed.note(Name, "place", place.name);
    this.diary.push(`makes ${Name} (${Id}) at ${place.name}`);
  }

  async #move({ Id, name, place: before = "" }: Thing, place: Thing): Promise<void> {
    this.typed.replace(name, "place", before, place.name);
    await SyncData.writeRecords([{ objectName: MACHINE, operation: "update", values: { Id, [SITE]: place.Id } }]);
    this.typed.note(name, "place", place.name);
    this.#edited = { object: MACHINE, name, field: "place" };
    this.diary.push(`moves ${name} to ${place.name}`);
  }

  /** Only deletes machines that the org has never seen. If the power fails, the machine may or may not be deleted. */
  async #delete({ Id: id, name }: Thing): Promise<void> {
    const isNew = this.made.delete(name);
    const isDeleted = await ask(DeleteRecords, { node: { id, nodeType: "IB" } });
    if (isDeleted) this.deleted.push(name);
    else if (isNew) this.made.add(name);
    this.diary.push(`${isDeleted ? "deletes" : "may not delete"} ${name}`);
  }

  /** Somebody at the office types or moves a machine, often where the technician has just done the same. */
  async #workAtOffice(): Promise<void> {
    const same = this.#chance.happens(0.7) ? this.#edited : undefined;
    const object = same?.object ?? this.#chance.one([PLACE, MACHINE]);
    const things = await this.atOrg(object);
    const thing = things.find(({ name }) => name === same?.name) ?? this.#chance.one(things.slice(-12));
    const choices = object === MACHINE ? [...FIELDS[object]!, "place"] : FIELDS[object]!;
    const field = same?.field ?? this.#chance.one(choices);
    const place = field === "place" ? this.#chance.one((await this.atOrg(PLACE)).slice(-8)) : undefined;
    const { Id, name, [field]: before = "" } = thing;
    const text = place?.name ?? this.#newText("office");
    const column = place ? SITE : field;
    // an org that forgets the devices' ids is asked for new machines by their name and place
    if (place && this.org.switches.forgetsLocalIds && !this.onDevice(MACHINE, `Id = '${Id}'`).length) return;
    this.#shared.add(`${Id} ${column}`);
    await this.office.change(object, { Id, [column]: place?.Id ?? text });
    this.typed.replace(name, field, before, text);
    this.typed.note(name, field, text);
    this.diary.push(`The office puts "${text}" into ${field} of ${name}`);
  }

  /** A text that nobody has typed before, or none. */
  #newText(who: string): string {
    return this.#chance.happens(0.15) ? "" : `${who} ${++this.#count}`;
  }
}

function thingOf(object: string, record: Record<string, unknown>): Thing {
  const texts = FIELDS[object]!.map((field) => [field, record[field] ?? ""]);
  const { Id, Name: name, place } = record as { Id: string; Name: string; place?: string | null };
  return { Id, name, place: place ?? "", ...Object.fromEntries(texts) };
}
