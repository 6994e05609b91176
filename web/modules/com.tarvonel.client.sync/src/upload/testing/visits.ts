/** The visits of orders, which several devices count at the same time, each at the end of a process. */
import { Data } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { insertInto } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import type { WorkingDevice } from "./working-device.ts";

const PROCESS = "VISIT";
const HEAD = "VISIT-HEAD";

export class Visits {
  /** How many visits the org must have got, and how many it may have, by the names of the orders. */
  readonly #counted = new Map<string, { least: number; most: number }>();

  begin(order: string, visits: number): void {
    this.#counted.set(order, { least: visits, most: visits });
  }

  async count(device: WorkingDevice, orderId: string, name: string): Promise<void> {
    this.#configure(device);
    const data = await Data.getRecord({ Id: orderId });
    const { least, most } = this.#counted.get(name) ?? { least: 0, most: 0 };
    this.#counted.set(name, { least, most: most + 1 });
    await Data.executeSourceUpdateMapping({ processId: PROCESS, data });
    // false if a sync has replaced the configuration
    const isConfigured = device.read(`SELECT Id FROM SFProcessComponent WHERE Id = '${HEAD}'`).length > 0;
    if (isConfigured && device.device.requestsLeft > 0) this.#counted.set(name, { least: least + 1, most: most + 1 });
  }

  noteOthers(name: string): void {
    const { least, most } = this.#counted.get(name) ?? { least: 0, most: 0 };
    this.#counted.set(name, { least: least + 1, most: most + 1 });
  }

  /**
   * Lets visits be missing from now on: the technician has given up their changes of the order, or doesn't know whether the org
   * has got them. A colleague's visit is then taken for theirs.
   */
  forget(order: string): void {
    const counted = this.#counted.get(order);
    if (counted) counted.least = 0;
  }

  faults(orders: ReadonlyMap<string, { visits: string }>): string[] {
    return [...this.#counted].flatMap(([name, { least, most }]) => {
      const visits = orders.get(name)?.visits ?? least;
      return Number(visits) >= least && Number(visits) <= most ? [] : `${name}: ${visits}, not ${least} to ${most}`;
    });
  }

  /** Sets up the counting, whatever the office has configured since the last time. */
  #configure({ device }: WorkingDevice): void {
    for (const table of ["SFSourceUpdate", "SFProcessComponent"]) device.run(`DELETE FROM ${table}`);
    device.run(insertInto("SFProcessComponent", { Id: HEAD, process_id: PROCESS }));
    const counting = { source_field_name: "ZAVAZ__Visit_Count__c", action: "Increase", display_value: "1" } as const;
    device.run(insertInto("SFSourceUpdate", { target_process_node: HEAD, ...counting }));
  }
}
