import { ask } from "#modules/com.tarvonel.client.mvc/src/testing/ask";
import { getOpenRecordRemoteIds } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import type { Chance } from "#modules/com.tarvonel.client.sync/src/testing/chance";
import { SyncData } from "../edits/sync-data.ts";
import { CloneRecord } from "../operations/clone-records.ts";
import { CreateRecords } from "../operations/create-records.ts";
import { DeleteRecords } from "../operations/delete-records.ts";
import { UpdateIBHierarchy } from "../operations/update-ib-hierarchy.ts";
import { references } from "../records.ts";

export const MACHINE = "ZAVAZ__Installed_Product__c";
export const PLACE = "ZAVAZ__Site__c";
export const [PARENT, TOP, SITE] = ["ZAVAZ__Parent__c", "ZAVAZ__Top_Level__c", "ZAVAZ__Site__c"] as const;

export type Row = Record<string, string> & { Id: string };

/** Observes the changes to the tree. */
export interface Witness {
  /** Reads the device's database. */
  read(select: string): Row[];
  made(id: string): void;
  /** Called with the function that stores the change, to observe the time before and after it. */
  change(id: string, field: string, text: string, work: () => PromiseLike<unknown>): Promise<void>;
  /** Stores a text in another way than the explorer does. */
  save?(objectName: string, values: { Id: string } & Record<string, string>): Promise<unknown>;
}

/** A technician who makes random changes to machines and places in the explorer's tree. */
export class TreeWork {
  constructor(
    private readonly witness: Witness,
    private readonly chance: Chance,
  ) {}

  readonly changes: Record<string, () => Promise<unknown>> = {
    place: async () => this.#create(PLACE, { ZAVAZ__Account__c: "001000000000001AAA" }),
    machine: async () => this.#create(MACHINE, references(this.#anyPlace())),
    copy: async () => ask(CloneRecord, { objectName: MACHINE, targetId: this.shown(MACHINE).Id, cascade: true }),
    move: async () => {
      const record = { Id: this.shown(MACHINE).Id, ...this.#anyPlace() };
      const move = () => ask(UpdateIBHierarchy, { objectName: MACHINE, record });
      // the move is refused if the machine would become part of itself
      return this.witness.change(record.Id, PARENT, record.Parent ?? "", move);
    },
    delete: async () => ask(DeleteRecords, { node: { id: this.shown(MACHINE).Id, nodeType: "IB" } }),
    "text in a machine": async () => this.type(MACHINE, "Name"),
    "text in a place": async () => this.type(PLACE, "Name"),
  };

  /** A record as a tree shows it. The tree may not yet know that the record has got another id. */
  shown(object: string): Row {
    const localIds = new Map(Object.entries(getOpenRecordRemoteIds()).map(([localId, id]) => [id, localId]));
    const isLate = this.chance.happens(0.5);
    const values = Object.entries(this.chance.one(this.witness.read(`SELECT * FROM ${object} ORDER BY Id`)));
    return Object.fromEntries(values.map(([name, id]) => [name, (isLate && localIds.get(id)) || (id ?? "")])) as Row;
  }

  /** Changes a text, either on the application's own page or in the explorer. */
  async type(objectName: string, field: string): Promise<void> {
    const { Id } = this.shown(objectName);
    const text = `typed ${this.chance.next()}`;
    const isSavedOtherwise = this.witness.save && this.chance.happens(0.5);
    await this.witness.change(Id, field, text, () =>
      isSavedOtherwise
        ? this.witness.save!(objectName, { Id: getOpenRecordRemoteIds()[Id] ?? Id, [field]: text })
        : SyncData.writeRecords([{ objectName, operation: "update", values: { Id, [field]: text } }]),
    );
  }

  async #create(objectName: string, values: object): Promise<void> {
    const [record] = await ask(CreateRecords, { objectName, records: [{ Name: "New", ...values }] });
    this.witness.made(record!.Id);
  }

  #anyPlace(): Partial<Record<"Site" | "Parent" | "Top_Level", string>> {
    if (this.chance.happens(0.4)) return { Site: this.shown(PLACE).Id, Parent: "", Top_Level: "" };
    const parent = this.shown(MACHINE);
    return { Site: parent[SITE]!, Parent: parent.Id, Top_Level: parent[TOP] || parent.Id };
  }
}
