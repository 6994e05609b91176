/**
 * Loads the page once more if one of its scripts is lost, since it would stay blank. This happens when a laptop changes
 * networks: browsers then drop whatever they are loading, even from the laptop itself.
 */
export function reloadOnLostScript(): void {
  const [navigation] = performance.getEntriesByType("navigation") as PerformanceNavigationTiming[];
  if (navigation?.type === "reload") return;
  const loadAgain = ({ target }: Event) => {
    const isStarting = document.readyState !== "complete"; // once the page has loaded, somebody may be working
    const isOurs = target instanceof HTMLScriptElement && target.src.startsWith(location.origin);
    if (isStarting && isOurs) location.reload();
  };
  addEventListener("error", loadAgain, true); // in the capturing phase, since this event doesn't bubble
}
