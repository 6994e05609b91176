import type { Definition } from "./definition.ts";
import type { Fields } from "./fields.ts";

/** Values by the full names of their fields. */
export type WorkOrder = Record<string, unknown>;

/** The work order as conditions see it: as stored, with names for references, and with what the page has changed. */
export function getMasterWorkOrder(header: Fields, definition: Definition): WorkOrder {
  const stored = definition.workOrder;
  if (!stored) throw new Error("The work order is not on this device");
  const names = Object.fromEntries(definition.pairs("LOOKUP_DEFINITION").map(({ key, value }) => [key, value]));
  const shown = header.pairs.map(({ key, value, value1 }) => {
    // conditions go by names; pages may show another field of that record, and record types in the technician's language
    const name = value ? names[key] : undefined;
    return [key, name || asStored(value1 || value)];
  });
  const order: WorkOrder = { ...stored, ...names, ...Object.fromEntries(shown) };
  // whole numbers are stored as texts, and as a text "9" is more than "10"
  for (const field of definition.numberFields) order[field] = Number(order[field]) || order[field];
  return order;
}

/** Conditions ask for the text "true", as it is stored. The page holds the boolean for a box that was just ticked. */
function asStored(value: unknown): unknown {
  return typeof value === "boolean" ? String(value) : value;
}
