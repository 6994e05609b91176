/** Parts of the comparisons that `KLOR.executeExpressions` reads, as configured conditions ask for them. */

/** The function for a configured operator: `$NOTCONTAINS` for "notcontain"; where whole days are compared, `$DATELT` for "lt". */
export function functionFor(operator: string, comparesDays: boolean): string {
  return `$${comparesDays ? "DATE" : ""}${operator.toUpperCase().replace(/^NOTCONTAIN$/, "NOTCONTAINS")}`;
}

/** A text in quotes, or the word for a value that is no text. */
export function quoted(value: string | number | boolean | null | undefined, quote: '"' | "'" = '"'): string {
  if (typeof value !== "string") return String(value ?? null);
  return quote + value.replace(/["'\\]/g, "\\$&") + quote;
}

/** `$DATETODAY()` for "Today"; nothing for a text that names no day. */
export function namedDay(text: string | null | undefined): string | undefined {
  return /^(yesterday|today|tomorrow)$/i.test(text ?? "") ? `$DATE${text!.toUpperCase()}()` : undefined;
}
