import { KLOR } from "#lib/utils";

/** A page that goes has no time to store what was typed last. It leaves that to the next one. */
export function leaveToNextPage(key: string, unfinished: readonly object[]): void {
  if (unfinished.length === 0) return;
  const place = placeOf(key);
  localStorage.setItem(place, JSON.stringify(unfinished));
  // a page that comes back does it by itself
  globalThis.addEventListener("pageshow", () => localStorage.removeItem(place), { once: true });
}

export function takeFromLastPage<Unfinished>(key: string): Unfinished[] {
  const place = placeOf(key);
  const left = localStorage.getItem(place) ?? "[]";
  localStorage.removeItem(place); // what can't be read must not stop every start
  return JSON.parse(left) as Unfinished[];
}

/** An explorer within the application has other records than one of its own, which the same browser may show. */
function placeOf(key: string): string {
  return KLOR.getClient().getApplicationParameter("app-type") === "embedded" ? `${key}.embedded` : key;
}
