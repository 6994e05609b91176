/** An address with further parameters, which are already encoded. */
export function withParameters(address: string, parameters: string): string {
  if (!parameters) return address;
  return `${address}${address.includes("?") ? "&" : "?"}${parameters}`;
}
