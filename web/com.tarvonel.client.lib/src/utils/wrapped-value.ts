/** How transaction pages hold some values: what is stored, and what is shown. */
export interface WrappedValue {
  fieldvalue: {
    key: unknown;
    value: unknown;
    /** The name of a referenced record that is shown by another field: conditions and formulas ask for it. */
    ownName?: string;
  };
  fieldapiname: string;
}

export function wrap(name: string, value: unknown): WrappedValue {
  return { fieldvalue: { key: value, value }, fieldapiname: name };
}

/** The shown value of a wrapped one; every other value as it is. */
export function unwrap(value: unknown): unknown {
  const wrapped = value as Partial<WrappedValue> | null | undefined;
  return typeof wrapped?.fieldvalue === "object" ? wrapped.fieldvalue?.value : value;
}

/** The same, but a referenced record by its name, whatever a page shows of it. */
export function unwrapByName(value: unknown): unknown {
  return (value as Partial<WrappedValue> | null | undefined)?.fieldvalue?.ownName ?? unwrap(value);
}
