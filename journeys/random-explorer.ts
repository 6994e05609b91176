/** A technician for random days, in an explorer that runs alone on a laptop, with its own sync and database. */
import { setTimeout as wait } from "node:timers/promises";
import { ORGS_OWN_FIELDS } from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import {
  MACHINE,
  PARENT,
  PLACE,
  type Row,
} from "#modules/com.tarvonel.client.asterwell.offline.model/src/testing/tree-work";
import { ExplorerDevice } from "#modules/com.tarvonel.client.asterwell.sync/src/testing/explorer-device";
import type { Person, Surroundings } from "#modules/com.tarvonel.client.dpxdelivery/src/testing/random-work";
import { textOf } from "#modules/com.tarvonel.client.dpxdelivery/src/testing/stored-records";
import { linksOfMachines } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/moved-machines";
import { getOpenRecordRemoteIds } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import { Chance } from "#modules/com.tarvonel.client.sync/src/testing/chance";
import type { Texts } from "#modules/com.tarvonel.client.sync/src/testing/last-typed";
import { workInTree } from "./random-tree.ts";

/** The product of which all these machines are parts. */
const MACHINES = "a0I000000000001EAA";
/**
 * A row in one of these tables means that something is still unsent or undecided: `sendAll` then
 * asks for another round, and `check` reports it as a fault.
 */
const LOGS = ["ClientSyncLog", "ClientSyncLogTransient", "ClientSyncConflict"];

/** A change that the org has refused, or that conflicts with somebody else's. The technician decides about it. */
type Decision = Record<"Id" | "Type" | "Message", string> & { Fields?: string; Operation?: string; disputed?: string };

/**
 * Waits for the whole initial sync before the work object exists, so the first step already finds
 * the machines in the database.
 */
export async function startExplorer(
  around: Surroundings,
  { seed, username, device: name }: Person,
): Promise<ExplorerWork> {
  const device = await ExplorerDevice.start(around.org, username, name);
  await device.sync({ type: "initial", IBs: [MACHINES] });
  return new ExplorerWork(around, device, new Chance(seed));
}

/**
 * Works on one device in random steps, with syncs running in the background. Each step may restart
 * the device, begin a sync or edit the tree. Conflicts are decided before a sync, which then
 * carries the decisions out, and the shared day book is told which typed values can no longer
 * arrive.
 */
class ExplorerWork {
  readonly #workInTree: () => Promise<void>;
  /**
   * The sync that is under way, or undefined. It also tells a current sync from one that a restart
   * has cut off.
   */
  #sync?: Promise<unknown>;
  /**
   * Names of new records that `#decide` has given up. `sendAll` looks for them again, as they may
   * turn up from the org after all.
   */
  readonly #givenUp = new Set<string>();

  constructor(
    private readonly around: Surroundings,
    private readonly device: ExplorerDevice,
    private readonly chance: Chance,
  ) {
    // Both functions are arrow fields, set before this body runs and bound to this object, so they
    // can be handed out as they are.
    const access = { read: (select: string) => device.read<Row>(select), nameOf: this.#nameOf, note: this.#note };
    this.#workInTree = workInTree(access, around.book, chance);
  }

  readonly objects: string[] = [];

  get answers(): Record<string, unknown> {
    return this.device.answers;
  }

  async stop(): Promise<void> {
    await this.device.losePower();
    this.device.stop();
  }

  /**
   * Running out of requests stands for a crash: the next step restarts the device. A limit is set
   * in about one step of fifty; a draw of 0.5 leaves 60 requests, and one below 1/120 leaves none.
   * While a sync runs, the step waits up to 20 milliseconds and then edits all the same, so that
   * changes also fall into the middle of a sync.
   */
  async step(): Promise<void> {
    if (this.device.requestsLeft <= 0) return this.#restart();
    if (this.chance.happens(0.02)) this.device.requestsLeft = Math.floor(this.chance.next() * 120);
    if (this.#sync) await wait(this.chance.next() * 20);
    else if (this.chance.happens(0.1)) return this.#beginSync();
    await this.#workInTree();
  }

  /**
   * A device whose requests are limited might not get through its sync, so it is restarted, which
   * also clears `#sync`. Otherwise the running sync is awaited, so that the evening's syncs don't
   * overlap with it.
   */
  async endWork(): Promise<void> {
    if (this.device.requestsLeft !== Number.POSITIVE_INFINITY) await this.#restart();
    await this.#sync;
  }

  /**
   * Decides everything that is open, refused changes included, before the sync that sends the
   * decisions. True means that a log still has rows, and makes the caller plan more rounds.
   */
  async sendAll(): Promise<boolean> {
    this.#decide(true);
    const { type } = await this.device.sync({ type: "incremental" });
    if (type !== "complete") this.around.book.report([`${this.device.name}: The last sync is ${type}`]);
    this.#noteWaiting();
    this.#nameOf(""); // notes the records' new ids, which the other devices need
    // records that were given up here may still exist, if the org had stored them and only its answer was lost
    for (const { Id } of [MACHINE, PLACE].flatMap((object) => this.device.read<Row>(`SELECT Id FROM ${object}`))) {
      // `#decide` took the name out of `made`; a record that is still here after the sync counts
      // as made again.
      if (this.#givenUp.has(this.#nameOf(Id))) this.around.book.made.add(this.#nameOf(Id));
    }
    return LOGS.some((table) => this.device.read(`SELECT * FROM ${table}`).length > 0);
  }

  /** Reads nothing, since the tablets read the same records, and more. */
  async readOrg(): Promise<Map<string, Texts>> {
    return new Map();
  }

  /**
   * Compares only fields that both the org's record and the local row have, without those that the
   * org sets itself. Local values go through `#nameOf` first, since a link may hold a local id
   * here and the org's id there, while both have the same name.
   */
  check(org: ReadonlyMap<string, Texts>): void {
    const { read, name: device } = { read: (select: string) => this.device.read<Row>(select), name: this.device.name };
    const faults = [MACHINE, PLACE].flatMap((object) =>
      read(`SELECT * FROM ${object}`).flatMap((row) => {
        const name = this.#nameOf(row.Id);
        const record = org.get(name);
        if (!record) return `${name} is on the device only`;
        return Object.keys(record)
          .filter(
            (field) =>
              field in row && !ORGS_OWN_FIELDS.includes(field) && record[field] !== this.#nameOf(textOf(row[field])),
          )
          .map((field) => `${name} ${field}: "${row[field]}" is here, "${record[field]}" at the org`);
      }),
    );
    const full = LOGS.filter((table) => read(`SELECT * FROM ${table}`).length > 0).map((log) => `${log} is not empty`);
    this.around.book.report([...faults, ...full].map((fault) => `${device}: ${fault}`));
  }

  /**
   * Where others were faster, the technician can only accept the org's version of the disputed fields: what else they have
   * typed there must arrive. Changes that the org refuses are sent again, and given up in the evening.
   */
  #decide(isLast = false): void {
    // During the day `isLast` is false and only conflicts are selected; in the evening the
    // condition holds for every row. The left joins keep conflicts without a log entry or without
    // cached disputed fields, whose columns are then null.
    const { made, typed } = this.around.book;
    const open = this.device.read<Decision>(
      `SELECT Id, Type, Message, Fields, Operation, Value AS disputed
       FROM ClientSyncConflict LEFT JOIN ClientSyncLog USING (Id)
         LEFT JOIN ClientCache ON Type = 'conflict' AND Key = 'Disputed.' || Id
       WHERE Type = 'conflict' OR ${isLast}`,
    );
    for (const { Id, Type, Message, Fields, Operation, disputed } of open) {
      // An insert that was refused has no version at the org to fall back on, so the record is
      // deleted here instead of overwritten.
      const isNew = Type === "error" && Operation === "insert";
      this.#note(`Gives up ${Id} ${Operation} ${Type} ${Message}: ${Fields}; disputed: ${disputed}`);
      // No cached value gives an empty list, and then all fields of the change are given up:
      // "Name, City" yields Name and City, and missing fields yield the name and the parent.
      const asked = Object.keys(JSON.parse(disputed ?? "{}"));
      if (isNew) {
        made.delete(this.#nameOf(Id));
        this.#givenUp.add(this.#nameOf(Id));
      } else if (asked.length === 0) typed.forget(this.#nameOf(Id), Fields?.match(/\w+/g) ?? ["Name", PARENT]);
      else {
        // One disputed link gives up all links of a machine, because they change together when it
        // is moved.
        const isMove = asked.some((name) => linksOfMachines().includes(name));
        typed.forget(this.#nameOf(Id), isMove ? [...asked, ...linksOfMachines()] : asked);
      }
      const action = isNew ? "CLIENT_DELETE" : "SERVER_OVERRIDE";
      this.device.run(`UPDATE ClientSyncConflict SET Action = '${action}' WHERE Id = '${Id}'`);
    }
  }

  #beginSync(): void {
    this.#decide();
    // The device's answer is settled before the sync starts, since nobody is there to choose while
    // it runs.
    this.device.choice = this.chance.happens(0.5) ? "onRetry" : "onCancel";
    const kind = this.chance.one(["cut", "answer lost", "busy", "broken"] as const);
    const on = this.chance.one(["insertRecords", "GearlensServiceIntf"]);
    const isHindered = this.chance.happens(0.3);
    // The mishap goes into the org's own list, which all devices of the day share.
    if (isHindered) this.around.org.switches.mishaps.push({ kind, on, times: this.chance.one([1, 2, 3]) });
    const type = this.chance.happens(0.2) ? this.chance.one(["config", "purge", "initial"] as const) : "incremental";
    this.#note(`A sync begins: ${type}${isHindered ? `, ${kind}` : ""}`);
    // A restart clears `#sync`, and a newer sync replaces it. The comparison keeps a late result
    // of the old sync from clearing the new one. The callback runs only after `sync` has been
    // assigned.
    const sync = this.device.sync({ type, IBs: type === "initial" ? [MACHINES] : [] }).then(({ type }) => {
      if (this.#sync !== sync) return;
      this.#note(`The sync is ${type}`);
      this.#noteWaiting();
      this.#sync = undefined;
    });
    // Kept but not awaited, so that the following steps can edit while it runs.
    this.#sync = sync;
  }

  async #restart(): Promise<void> {
    this.#note("The explorer opens anew");
    // Learns the new ids of open records before the power goes.
    this.#nameOf("");
    await this.device.losePower();
    this.device.restart();
    // Without this, the steps would go on waiting for a sync that was cut off, and none would
    // begin again.
    this.#sync = undefined;
    this.#noteWaiting();
  }

  #noteWaiting(): void {
    for (const log of LOGS) {
      for (const row of this.device.read(`SELECT * FROM ${log}`)) this.#note(`  ${log}: ${JSON.stringify(row)}`);
    }
  }

  /**
   * The slice keeps minutes, seconds and milliseconds: 08:15:42.123 becomes 15:42.123.
   */
  readonly #note = (text: string): void => {
    this.around.book.diary.push(`${new Date().toISOString().slice(14, 23)} ${this.device.name}: ${text}`);
  };

  /**
   * Learns new ids before each lookup, so a record keeps its name when the org gives it another
   * id. Callers pass an empty id just to learn.
   */
  readonly #nameOf = (id: string): string => {
    this.around.book.learn(getOpenRecordRemoteIds());
    return this.around.book.nameOf(id);
  };
}
