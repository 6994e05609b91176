/** The form in which transaction pages hold some values: the stored value (`key`) with the shown one (`value`). */
export interface WrappedValue {
  fieldvalue: {
    key: unknown;
    value: unknown;
    /** The name of a referenced record, if another of its fields is shown: conditions and formulas need the name. */
    ownName?: string;
  };
  fieldapiname: string;
}

export function wrap(name: string, value: unknown): WrappedValue {
  return { fieldvalue: { key: value, value }, fieldapiname: name };
}

/** Returns the shown value of a wrapped value, and any other value unchanged. */
export function unwrap(value: unknown): unknown {
  const wrapped = value as Partial<WrappedValue> | null | undefined;
  return typeof wrapped?.fieldvalue === "object" ? wrapped.fieldvalue?.value : value;
}

/** Like `unwrap`, but always returns the name of a referenced record, even if the page shows another of its fields. */
export function unwrapByName(value: unknown): unknown {
  return (value as Partial<WrappedValue> | null | undefined)?.fieldvalue?.ownName ?? unwrap(value);
}
