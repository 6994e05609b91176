/**
 * A laptop changes networks while it is carried about, and browsers then drop what they are just loading, also from the laptop
 * itself. Without one of its scripts a page would stay blank, so it is loaded once more.
 */
export function reloadOnLostScript(): void {
  const [navigation] = performance.getEntriesByType("navigation") as PerformanceNavigationTiming[];
  if (navigation?.type === "reload") return;
  const loadAgain = ({ target }: Event) => {
    const isStarting = document.readyState !== "complete"; // later, somebody may be working
    const isOurs = target instanceof HTMLScriptElement && target.src.startsWith(location.origin);
    if (isStarting && isOurs) location.reload();
  };
  addEventListener("error", loadAgain, true); // the script alone hears of it
}
