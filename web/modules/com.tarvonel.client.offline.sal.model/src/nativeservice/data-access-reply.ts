/** Reads the records that a laptop's other application has answered; none unless it reports success. */
export function readDataAccessReply(reply: string): Record<string, string>[] {
  const lines = valuesOf(JSON.parse(reply), " : ");
  if (lines["Response Code"] !== "1" || !lines["Output"]) return [];
  return readOutput(lines["Output"]).map((record) => valuesOf(record, ":"));
}

/** Whether the reply holds all that was asked for. */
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
