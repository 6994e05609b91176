import { LastTyped, type Texts } from "./last-typed.ts";

/** Records what everybody has done on a day, on all devices, and checks what is at the org in the evening. */
export class DayBook {
  /** What has happened, for whoever looks for a fault. */
  readonly diary: string[] = [];
  readonly faults: string[] = [];
  readonly typed = new LastTyped((id) => this.nameOf(id));
  /** Records that were there when the day began, or that the org has insisted on. */
  readonly known = new Set<string>();
  readonly made = new Set<string>();
  readonly #everMade = new Set<string>();
  /** Photos and signed reports, by their names, which no other file has. */
  readonly files = new Set<string>();
  /** Orders that have a signed report, or are just getting one. */
  readonly signed = new Set<string>();
  /** What the office has deleted, by the ids of the org. */
  readonly deleted = new Set<string>();
  /** What technicians don't see at the org any more. Devices keep it until the next purge. */
  readonly outOfSight = new Set<string>();
  readonly #removed = new Set<string>();
  /** The ids that new records had before, by those of the org. */
  readonly #localIds = new Map<string, string>();

  /** Devices forget the ids that the org has given when they are started anew. */
  learn(ids: Readonly<Record<string, string>>): void {
    for (const [localId, given] of Object.entries(ids)) {
      if (!this.#localIds.has(given) && this.#removed.has(given)) this.made.delete(localId);
      this.#localIds.set(given, localId);
    }
  }

  /** The same whenever somebody asks: new records keep the id that they had first. */
  nameOf(id: string): string {
    return this.#localIds.get(id) ?? id;
  }

  /** A record that was deleted isn't made again when another device first hears of it, but it is when somebody saves it once more. */
  make(name: string, isSavedAnew = false): void {
    if (isSavedAnew || !this.#everMade.has(name)) this.made.add(name);
    this.#everMade.add(name);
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

  /** Reports whatever hasn't reached the org, and whatever else is there. */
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
