type Sortable = Record<string, string | number>;

/** The functions that every snippet can call, besides its `$RETURN`. */
export const snippetFunctions = {
  $ADD: (a: number, b: number) => a + b,
  $SUB: (a: number, b: number) => a - b,
  $ISNULL: (value: unknown) => Boolean(value), // the opposite of its name, but stored snippets may rely on it
  $BOOL: (value: unknown) => Boolean(value),
  $SORT: sortByField,
  $FORMAT: fillPlaceholders,
};

function sortByField(items: Sortable[], field: unknown): Sortable[] | undefined {
  if (typeof field !== "string") return undefined;
  return items.sort((a, b) => (a[field]! > b[field]! ? 1 : b[field]! > a[field]! ? -1 : 0));
}

/** Fills "{0}", "{1}" and so on, one after another. If an inserted text contains such a place, that is filled, too. */
function fillPlaceholders(text: unknown = "", ...values: unknown[]): string {
  return values.reduce<string>(
    (filled, value, index) => filled.replaceAll(`{${index}}`, () => String(value)),
    String(text),
  );
}
