import { reportFailure } from "#lib/api";

/** Reads sizes from the page, and returns the function that then changes the page. */
type Measure = () => () => void;

const waiting = new Map<object, Measure>();

/**
 * Measures before the next frame, together with everybody else who has asked, and only then lets them change the page. If they took
 * turns, the browser would lay out the whole page for each of them.
 */
export function measureSoon(owner: object, measure: Measure): void {
  if (waiting.size === 0) requestAnimationFrame(measureAll);
  waiting.set(owner, measure);
}

function measureAll(): void {
  const all = [...waiting.values()];
  waiting.clear();
  const changes = all.map(attempt);
  for (const change of changes) if (change) attempt(change);
}

/** Catches errors, so that one failing caller doesn't stop the others. */
function attempt<Result>(step: () => Result): Result | undefined {
  try {
    return step();
  } catch (error) {
    reportFailure(error);
    return undefined;
  }
}
