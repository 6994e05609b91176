import type { Field } from "#org/crm/objects";
import { momentAt } from "#org/crm/times";
import { readValue, type Value } from "#org/crm/values";
import { localTime, momentIn } from "#org/crm/zones";

/** The technicians' zone: what "08:00" means in the data files. */
const ZONE = "Europe/Berlin";
const DAY = 86_400_000;

/** Reads dates such as "D-1 12:00", "D+3" and "now+26h", counted from the moment when the org was reset. */
export class RelativeDates {
  /** Thousands of records use the same words. */
  readonly #known = new Map<string, Value>();

  constructor(private readonly now: number) {}

  read(field: Field, words: string): Value {
    const key = field.type + words;
    const known = this.#known.get(key) ?? readValue(field, this.#translate(words, field.type));
    this.#known.set(key, known);
    return known;
  }

  #translate(words: string, type: string): string {
    const [, hours] = /^now\+(\d+)h$/.exec(words) ?? [];
    if (hours) return momentAt(this.now + Number(hours) * 3_600_000);
    const [isRelative, days = "0", time = "00:00", gmt] = /^D([+-]\d+)?(?: (\d\d:\d\d)(Z)?)?$/.exec(words) ?? [];
    if (!isRelative) return words;
    const today = Date.parse(localTime(ZONE, this.now).slice(0, 10));
    const day = new Date(today + Number(days) * DAY).toISOString().slice(0, 10);
    if (type === "date") return day;
    return momentAt(gmt ? Date.parse(`${day}T${time}Z`) : momentIn(ZONE, `${day}T${time}:00`));
  }
}
