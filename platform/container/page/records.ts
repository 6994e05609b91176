/** Makes records out of lists of values. The names of the columns are sent only once. */
export function recordsOf(text: string, names: readonly string[]): Record<string, unknown>[] {
  return (JSON.parse(text) as unknown[][]).map((values) => {
    const record: Record<string, unknown> = {};
    for (let index = 0; index < names.length; index++) record[names[index]!] = values[index];
    return record;
  });
}
