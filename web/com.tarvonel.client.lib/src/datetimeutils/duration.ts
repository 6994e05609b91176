const SECOND = 1000;
const MINUTE = 60 * SECOND;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;
/** Averages of the Gregorian calendar. */
const DAYS_A_YEAR = 365.2425;
const DAYS_A_MONTH = DAYS_A_YEAR / 12;

export type DurationUnit = "years" | "months" | "days" | "hours" | "minutes" | "seconds" | "milliseconds";

/** A length of time; negative if it goes back in time. */
export class Duration {
  readonly #parts: Record<DurationUnit, number>;

  constructor(readonly length: number) {
    const wholeDays = Math.trunc(length / DAY);
    const years = Math.trunc(wholeDays / DAYS_A_YEAR);
    const rest = Math.trunc(wholeDays - years * DAYS_A_YEAR);
    const months = Math.trunc(rest / 30);
    this.#parts = {
      years: years + Math.trunc(months / 12),
      months: months % 12,
      days: rest % 30,
      hours: Math.trunc((length % DAY) / HOUR),
      minutes: Math.trunc((length % HOUR) / MINUTE),
      seconds: Math.trunc((length % MINUTE) / SECOND),
      milliseconds: length % SECOND,
    };
  }

  isValid(): boolean {
    return !Number.isNaN(this.length);
  }

  get(unit: DurationUnit): number {
    return this.#parts[unit];
  }

  days(): number {
    return this.get("days");
  }

  hours(): number {
    return this.get("hours");
  }

  minutes(): number {
    return this.get("minutes");
  }

  seconds(): number {
    return this.get("seconds");
  }

  /** The whole length in one unit, including fractions. */
  as(unit: DurationUnit | "weeks"): number {
    const days = this.length / DAY;
    switch (unit) {
      case "years":
        return days / DAYS_A_YEAR;
      case "months":
        return days / DAYS_A_MONTH;
      case "weeks":
        return days / 7;
      case "days":
        return days;
      case "hours":
        return this.length / HOUR;
      case "minutes":
        return this.length / MINUTE;
      case "seconds":
        return this.length / SECOND;
      case "milliseconds":
        return this.length;
    }
  }

  asMinutes(): number {
    return this.as("minutes");
  }

  asDays(): number {
    return this.as("days");
  }

  asWeeks(): number {
    return this.as("weeks");
  }

  asMonths(): number {
    return this.as("months");
  }

  asYears(): number {
    return this.as("years");
  }

  /** Writes the length as ISO 8601, such as "P1M11DT2H29M". */
  toString(): string {
    const { years, months, days, hours, minutes, seconds, milliseconds } = this.#parts;
    const write = (amounts: [number, string][]) =>
      amounts.map(([amount, unit]) => (amount ? amount + unit : "")).join("");
    const date = write([
      [years, "Y"],
      [months, "M"],
      [days, "D"],
    ]);
    const time = write([
      [hours, "H"],
      [minutes, "M"],
      [seconds + milliseconds / SECOND, "S"],
    ]);
    return date || time ? `P${date}${time && `T${time}`}` : "P0D";
  }
}
