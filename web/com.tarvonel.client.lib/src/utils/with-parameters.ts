/** The "#" at the end of an address that leads to a place on the page. A route, as in "#/find", isn't one. */
const PLACE = /#(?!!?\/)[^#]*$/;

/**
 * Adds parameters, which are already encoded, to an address. They go before its place on the page, since servers don't see what
 * follows a "#", but behind a route: pages that keep theirs there also look for parameters there.
 */
export function withParameters(address: string, parameters: string): string {
  if (!parameters) return address;
  const [place = ""] = PLACE.exec(address) ?? [];
  const page = address.slice(0, address.length - place.length);
  const lastPart = page.slice(page.lastIndexOf("#") + 1);
  return `${page}${lastPart.includes("?") ? "&" : "?"}${parameters}${place}`;
}
