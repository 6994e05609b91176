import { passSeconds } from "#org/crm/times";
import type { Org } from "#org/org";
import type { Entry } from "#org/service/envelope";
import { type Device, takeDevice } from "#org/testing/device";

/** Somebody at the office, who is always online, and whose changes always replace those of others. */
export class Office {
  private constructor(private readonly device: Device) {}

  static async open(org: Org, username = "dispatch@demo.example"): Promise<Office> {
    return new Office(await takeDevice(org, username, "office"));
  }

  async change(object: string, values: { Id: string } & Record<string, unknown>): Promise<void> {
    const change = { key: "CLIENT_OVERRIDE", value: JSON.stringify(values) };
    await this.#send("PUT_UPDATE", {
      key: "object_name",
      value: object,
      valueMap: [{ key: "Fields", valueMap: [change] }],
    });
  }

  async add(object: string, values: Record<string, unknown>): Promise<void> {
    const record = { key: `${crypto.randomUUID()}_local_1`, value: JSON.stringify(values) };
    const fields = { key: "Fields", valueMap: [record] };
    await this.#send("PUT_INSERT", { key: "Parent_Object", value: object, valueMap: [fields] });
  }

  async delete(object: string, id: string): Promise<void> {
    const fields = { key: "Fields", valueMap: [{ value: id }] };
    await this.#send("PUT_DELETE", { key: "Object_Name", value: object, valueMap: [fields] });
  }

  async #send(eventName: string, entry: Entry): Promise<void> {
    const part = { key: eventName, lstInternal_Request: [{ eventName, valueMap: [entry] }] };
    passSeconds(); // so that the change is later than anything that a device knows of the record
    await this.device.sync("ONE_CALL_SYNC", [part]);
  }
}
