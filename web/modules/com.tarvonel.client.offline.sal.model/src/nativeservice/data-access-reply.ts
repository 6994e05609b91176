/** Returns the records in a reply of the laptop's other application, or none if the reply reports a failure. */
export function readDataAccessReply(reply: string): Record<string, string>[] {
  const lines = valuesOf(JSON.parse(reply), " : ");
  if (lines["Response Code"] !== "1" || !lines["Output"]) return [];
  return readOutput(lines["Output"]).map((record) => valuesOf(record, ":"));
}

/** Whether the reply is complete: a long one may break off. */
export function isWholeReply(reply: string): boolean {
  const lines = valuesOf(JSON.parse(reply), " : ");
  return lines["Response Code"] === "1" && (!lines["Output"] || lines["Output"].endsWith("]"));
}

/** A long output may break off inside a value. That value is left out, and the record keeps the others. */
function readOutput(output: string): string[][] {
  if (output.endsWith("]")) return JSON.parse(output);
  const records: string[][] = JSON.parse(`${output}"]]`);
  records.at(-1)?.pop();
  return records;
}

/** A value may hold the separator itself. */
function valuesOf(texts: string[], separator: string): Record<string, string> {
  return Object.fromEntries(
    texts.map((text) => {
      const [name = "", ...value] = text.split(separator);
      return [name, value.join(separator)];
    }),
  );
}
