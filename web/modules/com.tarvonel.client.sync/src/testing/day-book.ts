import { LastTyped, type Texts } from "./last-typed.ts";

/** Records what everybody has done on a day, on all devices, and checks what is at the org in the evening. */
export class DayBook {
  /** What has happened, for anyone who looks for a fault. */
  readonly diary: string[] = [];
  readonly faults: string[] = [];
  readonly typed = new LastTyped((id) => this.nameOf(id));
  /** Records that existed when the day began, or that the org has insisted on. */
  readonly known = new Set<string>();
  readonly made = new Set<string>();
  readonly #everMade = new Set<string>();
  /** Photos and signed reports, by their names, which are unique. */
  readonly files = new Set<string>();
  /** Orders that have a signed report, or are just getting one. */
  readonly signed = new Set<string>();
  /** The org's ids of records that the office has deleted. */
  readonly deleted = new Set<string>();
  /** Records at the org that technicians can't see any more. Devices keep them until the next purge. */
  readonly outOfSight = new Set<string>();
  readonly #removed = new Set<string>();
  /** The ids that new records had on the device, by those of the org. */
  readonly #localIds = new Map<string, string>();

  /** Notes the org's ids for new records, since devices forget them when they restart. */
  learn(ids: Readonly<Record<string, string>>): void {
    for (const [localId, given] of Object.entries(ids)) {
      const isNews = !this.#localIds.has(given);
      this.#localIds.set(given, localId);
      if (isNews && this.#removed.has(given)) this.made.delete(localId);
      // another device may have heard of the record before its own device did
      if (this.made.delete(given)) this.make(localId);
    }
  }

  /** A name that never changes: new records keep their first id. */
  nameOf(id: string): string {
    return this.#localIds.get(id) ?? id;
  }

  /**
   * Notes a new record. If it was deleted, it isn't made again when another device first hears of it, but only when somebody
   * saves it again.
   */
  make(name: string, isSavedAnew = false): void {
    if (isSavedAnew || !this.#everMade.has(name)) this.made.add(name);
    this.#everMade.add(name);
  }

  /** Whether anybody has ever saved the record. */
  wasMade(name: string): boolean {
    return this.#everMade.has(name);
  }

  report(faults: readonly string[]): void {
    this.faults.push(...faults);
    this.diary.push(...faults);
  }

  /** Somebody may remove a record before the device that has made it knows its new id. */
  remove(name: string): void {
    this.made.delete(name);
    this.#removed.add(name);
  }

  /** Reports everything that hasn't reached the org, and everything that shouldn't be there. */
  check(org: ReadonlyMap<string, Texts>): void {
    for (const id of [...this.deleted, ...this.outOfSight])
      for (const names of [this.known, this.made]) names.delete(this.nameOf(id));
    this.report([
      ...[...org.keys()]
        .filter((name) => !this.known.has(name) && !this.made.has(name))
        .map((name) => `${name} is at the org for nothing`),
      ...[...this.made].filter((name) => !org.has(name)).map((name) => `${name} never came to the org`),
      ...this.typed.missingIn(org, new Set([...this.#everMade].filter((name) => !this.made.has(name)))),
    ]);
  }
}
