/** Answers what makes use of the sizes. */
type Measure = () => () => void;

const waiting = new Map<object, Measure>();

/** Measures before the next frame, all who want to at the same time: one after the other, each would have the whole page laid out. */
export function measureSoon(owner: object, measure: Measure): void {
  if (waiting.size === 0) requestAnimationFrame(measureAll);
  waiting.set(owner, measure);
}

function measureAll(): void {
  const all = [...waiting.values()];
  waiting.clear();
  const measured = all.map((measure) => measure());
  for (const makeUse of measured) makeUse();
}
