/**
 * Lines, machines and appointments of work orders. Each has a text of its own, by which it can be recognised whatever its id.
 */
import type { Visitor } from "#org/testing/visitor";
import { CUSTOMER, LINE, ORDER, type WorkingDevice } from "./working-device.ts";

export const MACHINE = "ZAVAZ__Installed_Product__c";

/**
 * For each kind, the column with the recognisable text, the one that refers to the order, and the
 * one that refers to a machine, if the kind has one.
 */
const PARTS = {
  [LINE]: { name: "ZAVAZ__Work_Description__c", order: ORDER, machine: "ZAVAZ__Component__c" },
  Event: { name: "Subject", order: "WhatId", machine: undefined },
} as const;

type Kind = keyof typeof PARTS;

interface Part {
  object: Kind;
  /** The order's name. */
  order: string;
  machine?: string;
}

interface Found {
  Id: string;
  name: string;
  /**
   * The order's id, unlike in `Part`, which holds its name. `faults` translates it before it
   * compares the two.
   */
  order: string;
  machine: string;
}

/** Lines, some of which refer to a machine that is also new, and appointments. */
export class OrderParts {
  /**
   * What each part should refer to, by the part's name. A part gets in only after its save has
   * gone through, so one whose save fails isn't expected in the evening.
   */
  readonly #made = new Map<string, Part>();
  /** The names of parts that must not come back. */
  readonly #deleted = new Set<string>();

  constructor(private readonly technician: Visitor) {}

  async makeLine(device: WorkingDevice, name: string, order: { Id: string; name: string }, hasMachine: boolean) {
    const machine = hasMachine ? `Machine for ${name}` : undefined;
    // The machine has to be saved before the line, which refers to it by the id that this save
    // returns.
    const Component = machine && (await device.save(MACHINE, { Name: machine, ZAVAZ__Company__c: CUSTOMER }));
    const values = { [ORDER]: order.Id, ZAVAZ__Line_Type__c: "Parts", [PARTS[LINE].name]: name };
    await device.save(LINE, { ...values, ...(Component && { [PARTS[LINE].machine]: Component }) }, order.Id);
    this.#made.set(name, { object: LINE, order: order.name, machine });
  }

  async makeAppointment(device: WorkingDevice, name: string, order: { Id: string; name: string }) {
    // Borrows the times of an appointment that is already on the device.
    const [times] = device.read<Record<string, string>>("SELECT StartDateTime, EndDateTime FROM Event LIMIT 1");
    await device.save("Event", { ...times, Subject: name, WhatId: order.Id });
    this.#made.set(name, { object: "Event", order: order.name });
  }

  /** Only the caller knows whether the line must be gone for good. */
  async deleteLine(device: WorkingDevice, id: string, isForGood: boolean): Promise<string> {
    // The name must be read before the deletion, as the row is gone afterwards.
    const [line] = device.read<{ name: string }>(`SELECT ${PARTS[LINE].name} AS name FROM ${LINE} WHERE Id = '${id}'`);
    const name = line?.name ?? "";
    // Forgotten before the deletion starts: if that fails halfway, the line may be there or not,
    // and neither counts as a fault.
    this.#made.delete(name);
    await device.delete(id);
    // `#atOrg` gives parts without a text an empty name, so an empty name in here would make all
    // of them look as if they were back.
    if (isForGood && name) this.#deleted.add(name);
    return name;
  }

  /**
   * Returns what is wrong with the parts in the evening. `orders` are the names of the remaining orders: parts of others may be
   * gone with them.
   */
  async faults(orders: ReadonlyMap<string, string>, devices: readonly WorkingDevice[]): Promise<string[]> {
    const remaining = new Set(orders.values());
    const lines = await this.#atOrg(LINE);
    const found = [...lines, ...(await this.#atOrg("Event"))];
    const machines = await this.technician.query<{ Name: string }>(`SELECT Name FROM ${MACHINE}`);
    const lost = [...this.#made].flatMap(([name, { order, machine = "" }]) => {
      if (!remaining.has(order)) return [];
      const there = found.find((part) => part.name === name);
      if (!there) return `${name} is lost`;
      // Compares names because an id made on a device doesn't last. A line of order "tablet 3"
      // without a machine has to give `tablet 3 and ""`.
      const [wanted, named] = [`${order} and "${machine}"`, `${orders.get(there.order)} and "${there.machine}"`];
      return wanted === named ? [] : `${name} names ${named}, and not ${wanted}`;
    });
    // Only names that end in a space and a number, such as "tablet 12" or "Machine for tablet 12",
    // have to be unique. Other records may share a name or have none.
    const names = [...found.map(({ name }) => name), ...machines.map(({ Name }) => Name)].filter((name) =>
      / \d+$/.test(name),
    );
    // Reports each occurrence after the first, so a name that is there three times gives two
    // messages.
    const doubled = names.filter((name, at) => names.indexOf(name) < at).map((name) => `${name} is there twice`);
    const back = found.filter(({ name }) => this.#deleted.has(name)).map(({ name }) => `${name} is back again`);
    // Joins a line's id with its order's name, so a line that hangs on different orders here and
    // there shows up as both missing and surplus. Lines of orders that are gone are left out.
    const namesOf = (all: readonly Pick<Found, "Id" | "order">[]) =>
      all.flatMap(({ Id, order }) => (orders.has(order) ? `${Id} of ${orders.get(order)}` : []));
    const atOrg = new Set(namesOf(lines));
    const elsewhere = devices.flatMap((device) => {
      // `order` is an SQL keyword, so the alias needs its quotes.
      const here = new Set(namesOf(device.read(`SELECT Id, ${PARTS[LINE].order} AS 'order' FROM ${LINE}`)));
      return [
        ...[...atOrg].filter((line) => !here.has(line)).map((line) => `${line} isn't on the ${device.name}`),
        ...[...here].filter((line) => !atOrg.has(line)).map((line) => `${line} is only on the ${device.name}`),
      ];
    });
    return [...lost, ...doubled, ...back, ...elsewhere];
  }

  async #atOrg(object: Kind): Promise<Found[]> {
    const { name, order, machine } = PARTS[object];
    // The machine's name comes through the relationship: `ZAVAZ__Component__c` becomes
    // `ZAVAZ__Component__r.Name`, and the answer nests it under `ZAVAZ__Component__r`. Without a
    // machine the result is "", which is also what `faults` takes for a part made without one.
    const fields = ["Id", name, order, ...(machine ? [machine.replace("__c", "__r.Name")] : [])];
    const rows = await this.technician.query<Record<string, unknown>>(`SELECT ${fields} FROM ${object}`);
    return rows.map((row) => ({
      Id: String(row["Id"]),
      name: String(row[name] ?? ""),
      order: String(row[order] ?? ""),
      machine: (machine && (row[machine.replace("__c", "__r")] as { Name: string } | null)?.Name) || "",
    }));
  }
}
