/** The texts in a record, by field. */
export type Texts = Record<string, string | undefined>;

/**
 * Knows the text that was typed last into each field of each record, whoever typed it, unless somebody has decided otherwise.
 */
export class LastTyped {
  /** In the order of typing. If the text is missing, somebody has decided that the field no longer matters. */
  readonly #typed: { record: string; field: string; text?: string }[] = [];
  /** What people have knowingly replaced: record, field and both texts. */
  readonly #replaced: string[][] = [];
  readonly #kept: string[][] = [];
  /** Record, field, what was sent, and what the org has made of it. */
  readonly #adapted: string[][] = [];

  /** `nameOf` returns the name under which a record is known. It may find out only later that two ids mean the same record. */
  constructor(private readonly nameOf = (id: string) => id) {}

  /** Somebody sees a text and types another one over it. Nobody knows yet whether the power lasts until that is saved. */
  replace(record: string, field: string, before: string, text: string): void {
    this.#replaced.push([record, field, before, text]);
  }

  note(record: string, field: string, text: string): void {
    this.#typed.push({ record, field, text });
  }

  /**
   * Somebody has seen both versions and keeps this one. If nobody has typed the value, it may still change, since formulas may
   * compute it again.
   */
  keep(record: string, field: string, text: string): void {
    const isTyped = this.#typed.some((each) => {
      return each.text !== undefined && each.field === field && this.nameOf(each.record) === this.nameOf(record);
    });
    if (isTyped) this.note(record, field, text);
    this.#kept.push([record, field, text]);
  }

  /** Notes that the org's own code writes a text in another way, whoever sends it. */
  adapt(record: string, field: string, text: string, made: string): void {
    if (text !== made) this.#adapted.push([record, field, text, made]);
  }

  /** Returns an earlier text of the field, for somebody who changes their mind and types it again. */
  correction(record: string, field: string, present: string): string {
    const texts = this.#typed.flatMap((each) =>
      each.record === record && each.field === field ? (each.text ?? []) : [],
    );
    return ["", ...texts].findLast((text) => text !== present) ?? present;
  }

  forget(record: string, fields: readonly string[]): void {
    for (const field of fields) this.#typed.push({ record, field });
  }

  forgetRecord(record: string): void {
    const own = this.#typed.filter((each) => this.nameOf(each.record) === this.nameOf(record));
    this.forget(record, [...new Set(own.map(({ field }) => field))]);
  }

  /**
   * Returns the typed texts that the records lack. Deleted records lack nothing, and neither do references to `deleted` ones.
   */
  missingIn(records: ReadonlyMap<string, Texts>, deleted: ReadonlySet<string> = new Set()): string[] {
    const named = (parts: readonly string[]) => JSON.stringify(parts.map((part) => this.nameOf(part)));
    const adapted = new Map(
      this.#adapted.map(([record, field, text, made]) => [named([record!, field!, text!]), made!]),
    );
    const keyOf = ([record, field, ...texts]: readonly string[]) =>
      named([record!, field!, ...texts.map((text) => adapted.get(named([record!, field!, text])) ?? text)]);
    const kept = new Set(this.#kept.map(keyOf));
    const replaced = this.#replaced.map(([record, field, before, next]) => {
      return [keyOf([record!, field!, before!]), keyOf([record!, field!, next!])] as const;
    });
    const last = new Map(this.#typed.map((each) => [keyOf([each.record, each.field]), each]));
    return [...last.values()].flatMap(({ record, field, text }) => {
      const found = records.get(this.nameOf(record))?.[field];
      if (text === undefined || !records.has(this.nameOf(record)) || deleted.has(this.nameOf(text))) return [];
      const there = keyOf([record, field, String(found)]);
      if (there === keyOf([record, field, text]) || kept.has(there)) return [];
      const later = new Set([keyOf([record, field, text])]); // even through texts that never left a device
      for (const seen of later) for (const [before, next] of replaced) if (before === seen) later.add(next);
      if (later.has(there)) return [];
      return `${this.nameOf(record)}: ${field}: "${this.nameOf(text)}" was typed, "${found}" is there`;
    });
  }
}
