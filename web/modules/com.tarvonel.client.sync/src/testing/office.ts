/*
 * Plays a second user whose edits go straight to the org, so that tests can set up changes made by
 * others. An instance comes only from open, which signs a device in as that user. The public
 * methods each shape their records into one entry and hand it to the same private sender, which
 * wraps it in a sync request of one part.
 */
import { passSeconds } from "#org/crm/times";
import type { Org } from "#org/org";
import type { Entry } from "#org/service/envelope";
import { type Device, takeDevice } from "#org/testing/device";

/** Somebody at the office, who is always online, and whose changes always replace those of others. */
export class Office {
  private constructor(private readonly device: Device) {}

  static async open(org: Pick<Org, "address">, username = "dispatch@demo.example"): Promise<Office> {
    return new Office(await takeDevice(org, username, "office"));
  }

  async change(object: string, ...records: ({ Id: string } & Record<string, unknown>)[]): Promise<void> {
    // CLIENT_OVERRIDE stands where a key goes, and the record travels as JSON text, including its
    // Id.
    const changes = records.map((values) => ({ key: "CLIENT_OVERRIDE", value: JSON.stringify(values) }));
    const fields = { key: "Fields", valueMap: changes };
    await this.#send("PUT_UPDATE", { key: "object_name", value: object, valueMap: [fields] });
  }

  async add(object: string, ...records: Record<string, unknown>[]): Promise<void> {
    // New records have no Id yet, so each gets a unique local key numbered from 1: the second of
    // two ends in _local_2.
    const inserts = records.map((values, at) => ({
      key: `${crypto.randomUUID()}_local_${at + 1}`,
      value: JSON.stringify(values),
    }));
    const fields = { key: "Fields", valueMap: inserts };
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
