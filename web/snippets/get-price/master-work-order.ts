import type { Definition } from "./definition.ts";
import type { Fields } from "./fields.ts";

/** Values by full field name. */
export type WorkOrder = Record<string, unknown>;

/**
 * Returns the work order as conditions see it: the stored values, with names for references, and with the changes on
 * the page.
 */
export function getMasterWorkOrder(header: Fields, definition: Definition): WorkOrder {
  const stored = definition.workOrder;
  if (!stored) throw new Error("The work order is not on this device");
  const names = Object.fromEntries(definition.pairs("LOOKUP_DEFINITION").map(({ key, value }) => [key, value]));
  const shown = header.pairs.map(({ key, value, value1 }) => {
    // conditions compare names, but pages may show another field of the record, and record types in the technician's
    // language
    const name = value ? names[key] : undefined;
    return [key, name || asStored(value1 || value)];
  });
  const order: WorkOrder = { ...stored, ...names, ...Object.fromEntries(shown) };
  // whole numbers are stored as texts, and as a text "9" is more than "10"
  for (const field of definition.numberFields) order[field] = Number(order[field]) || order[field];
  return order;
}

/** Conditions compare with the stored text "true", but for a check box that was just ticked, the page has a boolean. */
function asStored(value: unknown): unknown {
  return typeof value === "boolean" ? String(value) : value;
}
