/**
 * Adds parameters, which are already encoded, to an address. If the address has a "#", they go behind it, since pages that keep
 * their route there also look for parameters there.
 */
export function withParameters(address: string, parameters: string): string {
  if (!parameters) return address;
  const lastPart = address.slice(address.lastIndexOf("#") + 1);
  return `${address}${lastPart.includes("?") ? "&" : "?"}${parameters}`;
}
