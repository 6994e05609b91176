/** A text in the CRM's query language. */
export function queryLiteral(text: string): string {
  return `'${text.replace(/[\\']/g, "\\$&")}'`;
}
