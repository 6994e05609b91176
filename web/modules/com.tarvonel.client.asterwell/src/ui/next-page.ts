/** A page that goes has no time to store what was typed last. It leaves that to the next one. */
export function leaveToNextPage(key: string, unfinished: readonly object[]): void {
  if (unfinished.length === 0) return;
  localStorage.setItem(key, JSON.stringify(unfinished));
  // a page that comes back does it by itself
  globalThis.addEventListener("pageshow", () => localStorage.removeItem(key), { once: true });
}

export function takeFromLastPage<Unfinished>(key: string): Unfinished[] {
  const left = localStorage.getItem(key) ?? "[]";
  localStorage.removeItem(key); // what can't be read must not stop every start
  return JSON.parse(left) as Unfinished[];
}
