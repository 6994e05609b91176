/** What a record holds, by field. */
export type Texts = Record<string, string | undefined>;

/** What was typed last into each field of each record, whoever did it, as long as nobody has decided otherwise. */
export class LastTyped {
  /** By record and field. */
  readonly #last = new Map<string, string>();
  readonly #earlier = new Map<string, string[]>();
  /** What people have replaced with their eyes open. */
  readonly #replaced = new Set<string>();
  readonly #kept = new Set<string>();

  /** Somebody sees a text and types another over it. Nobody knows yet whether the power lasts until it is saved. */
  replace(record: string, field: string, before: string, text: string): void {
    this.#replaced.add(`${record}: ${field} "${before}" by "${text}"`);
  }

  note(record: string, field: string, text: string): void {
    const key = `${record}: ${field}`;
    this.#last.set(key, text);
    this.#earlier.set(key, [...(this.#earlier.get(key) ?? [""]), text]);
  }

  /** Somebody has seen both versions and keeps this one, whatever stands there by then. */
  keep(record: string, field: string, text: string): void {
    this.note(record, field, text);
    this.#kept.add(`${record}: ${field} "${text}"`);
  }

  /** What somebody types who thinks better of it. */
  correction(record: string, field: string, present: string): string {
    const texts = this.#earlier.get(`${record}: ${field}`) ?? [""];
    return texts.findLast((text) => text !== present) ?? present;
  }

  forget(record: string, fields: readonly string[]): void {
    for (const field of fields) this.#last.delete(`${record}: ${field}`);
  }

  /** What the records lack, by their names. Those that are gone lack nothing. */
  missingIn(records: ReadonlyMap<string, Texts>): string[] {
    return [...this.#last].flatMap(([key, text]) => {
      const [record = "", field] = key.split(": ") as [string, string];
      const found = records.get(record);
      if (!found || found[field] === text || this.#kept.has(`${key} "${found[field]}"`)) return [];
      return this.#replaced.has(`${key} "${text}" by "${found[field]}"`)
        ? []
        : `${key}: "${text}" was typed, "${found[field]}" is there`;
    });
  }
}
