/** An address with further parameters, which are already encoded. Pages that find their way behind a "#" read them there. */
export function withParameters(address: string, parameters: string): string {
  if (!parameters) return address;
  const lastPart = address.slice(address.lastIndexOf("#") + 1);
  return `${address}${lastPart.includes("?") ? "&" : "?"}${parameters}`;
}
