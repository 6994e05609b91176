/** The object of the machines, fifty thousand of which fill a device. */
export const OBJECT = "Machine__c";
export const FIELDS = Array.from({ length: 39 }, (_, number) => `Field_${number}__c`);
const VALUES = ["2026-01-05 09:00:00", "Bearing worn, to be replaced", "", "a0W000000000001EAA"];

export function machine(number: number): Record<string, string> {
  const fields = FIELDS.map((field, at) => [field, VALUES[at % VALUES.length]!]);
  return { Id: idOf(number), ...Object.fromEntries(fields) };
}

export function idOf(number: number): string {
  return `a0M${String(number).padStart(12, "0")}EAA`;
}
