/**
 * Shortens a time of day, which has neither day nor zone. The server sends "14:30:00.000Z" or "…+0000"; technicians read and
 * type "14:30".
 */
export function toTimeOfDay(value: unknown): unknown {
  return typeof value === "string" ? value.replace(/^(\d\d:\d\d)(?::00|(:\d\d))\.000(?:Z|\+0000)$/, "$1$2") : value;
}

/** Whether the server accepts a text as a time of day: as technicians type it, or as the server sends it. */
export function isTimeOfDay(text: string): boolean {
  return /^\s*([01]?\d|2[0-3]):[0-5]\d(:[0-5]\d(\.\d+Z)?)?\s*$/.test(text);
}

/** Writes a time of day as the server does. Any other text stays as it is, for the server to refuse. */
export function toServersTimeOfDay(value: unknown): unknown {
  const [, hours, minutes, seconds = "00"] = /^(\d\d?):(\d\d)(?::(\d\d))?$/.exec(String(value ?? "").trim()) ?? [];
  return hours ? `${hours.padStart(2, "0")}:${minutes}:${seconds}.000Z` : value;
}
