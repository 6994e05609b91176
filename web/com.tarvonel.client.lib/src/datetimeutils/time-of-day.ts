/** "14:30:00.000Z" belongs to no day and no zone: technicians read and type it as "14:30". */
export function toTimeOfDay(value: unknown): unknown {
  return typeof value === "string" ? value.replace(/^(\d\d:\d\d)(?::00|(:\d\d))\.000Z$/, "$1$2") : value;
}

/** … and the server gets it in the form in which it sends it. What is no time it refuses. */
export function toServersTimeOfDay(value: unknown): unknown {
  const [, hours, minutes, seconds = "00"] = /^(\d\d?):(\d\d)(?::(\d\d))?$/.exec(String(value ?? "").trim()) ?? [];
  return hours ? `${hours.padStart(2, "0")}:${minutes}:${seconds}.000Z` : value;
}
