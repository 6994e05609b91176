/** "14:30:00.000Z", or "…+0000", belongs to no day and no zone: technicians read and type it as "14:30". */
export function toTimeOfDay(value: unknown): unknown {
  return typeof value === "string" ? value.replace(/^(\d\d:\d\d)(?::00|(:\d\d))\.000(?:Z|\+0000)$/, "$1$2") : value;
}

/** Whether the server takes a text for one, as it was typed or as it came. */
export function isTimeOfDay(text: string): boolean {
  return /^\s*([01]?\d|2[0-3]):[0-5]\d(:[0-5]\d(\.\d+Z)?)?\s*$/.test(text);
}

/** … and the server gets it in the form in which it sends it. What is no time it refuses. */
export function toServersTimeOfDay(value: unknown): unknown {
  const [, hours, minutes, seconds = "00"] = /^(\d\d?):(\d\d)(?::(\d\d))?$/.exec(String(value ?? "").trim()) ?? [];
  return hours ? `${hours.padStart(2, "0")}:${minutes}:${seconds}.000Z` : value;
}
