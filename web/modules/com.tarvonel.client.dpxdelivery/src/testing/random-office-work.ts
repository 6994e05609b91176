import type { Chance } from "#modules/com.tarvonel.client.sync/src/testing/chance";
import type { BookedDevice } from "./booked-device.ts";
import type { RandomInput } from "./random-input.ts";
import type { Surroundings } from "./random-work.ts";

const ORDER = "ZAVAZ__Service_Order__c";
const LINE = "ZAVAZ__Service_Order_Line__c";

/** Fields that technicians also change. */
const SHARED: [object: string, field: string][] = [
  [ORDER, "ZAVAZ__City__c"],
  [ORDER, "ZAVAZ__Problem_Description__c"],
  [ORDER, "ZAVAZ__Zip__c"],
  [LINE, "ZAVAZ__Work_Description__c"],
  ["Account", "Phone"],
  ["Contact", "Title"],
];

/** Changes records in the org that a technician may be working on. */
export class RandomOfficeWork {
  constructor(
    private readonly around: Surroundings,
    private readonly device: BookedDevice,
    private readonly input: RandomInput,
    private readonly chance: Chance,
  ) {}

  async work(): Promise<void> {
    if (this.chance.happens(0.1)) return this.#delete();
    if (this.chance.happens(0.1)) return this.#move();
    const [object, field] = this.chance.one(SHARED);
    const { Id } = this.input.oneOf(await this.device.technician.askOrg(`SELECT Id FROM ${object}`)) as { Id: string };
    await this.#change(object, Id, field, this.input.text(20));
  }

  /** Moves a line to another order, as if an order were split. */
  async #move(): Promise<void> {
    const line = this.input.oneOf(await this.device.technician.askOrg(`SELECT Id FROM ${LINE}`));
    const order = this.input.oneOf(await this.device.technician.askOrg(`SELECT Id FROM ${ORDER}`));
    if (line && order) await this.#change(LINE, String(line["Id"]), ORDER, String(order["Id"]));
  }

  async #change(object: string, Id: string, field: string, text: string): Promise<void> {
    const [record] = await this.device.technician.askOrg(`SELECT ${field} FROM ${object} WHERE Id = '${Id}'`);
    if (!record) return; // a technician has just deleted it
    await this.around.office.change(object, { Id, [field]: text });
    const { nameOf, textOf } = this.device;
    this.around.book.typed.replace(nameOf(Id), field, textOf(record[field]), nameOf(text));
    this.around.book.typed.note(nameOf(Id), field, nameOf(text));
    this.device.note(`The office changes ${Id} ${field} to "${text}"`);
  }

  /** Deletes a record. It must not come back, whatever technicians have typed into it. */
  async #delete(): Promise<void> {
    const object = this.chance.one([LINE, "ZAVAZ__KLOR_Event__c"]);
    const record = this.input.oneOf(await this.device.technician.askOrg(`SELECT Id FROM ${object}`));
    if (!record) return;
    const Id = String(record["Id"]);
    await this.around.office.delete(object, Id);
    this.around.book.deleted.add(Id);
    this.device.note(`The office deletes ${Id}`);
  }
}
