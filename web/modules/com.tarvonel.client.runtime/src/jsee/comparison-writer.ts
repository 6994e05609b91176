/** Writes the parts of comparisons that `KLOR.executeExpressions` reads, from configured conditions. */

/**
 * The function for a configured operator: `$NOTCONTAINS` for "notcontain", or `$DATELT` for "lt" if whole days are compared.
 */
export function functionFor(operator: string, comparesDays: boolean): string {
  return `$${comparesDays ? "DATE" : ""}${operator.toUpperCase().replace(/^NOTCONTAIN$/, "NOTCONTAINS")}`;
}

/** A text in quotes, or any other value as a plain word. */
export function quoted(value: string | number | boolean | null | undefined, quote: '"' | "'" = '"'): string {
  if (typeof value !== "string") return String(value ?? null);
  return quote + value.replace(/["'\\]/g, "\\$&") + quote;
}

/** `$DATETODAY()` for "Today"; undefined for a text that doesn't name a day. */
export function namedDay(text: string | null | undefined): string | undefined {
  return /^(yesterday|today|tomorrow)$/i.test(text ?? "") ? `$DATE${text!.toUpperCase()}()` : undefined;
}
