const ALWAYS = [25, 50, 100, 150];
/** More rows than this keep a tablet busy. */
const MOST = 400;

/** The numbers of records that a technician can choose for an object, given the org's default and maximum. */
export function recordLimits(normal: unknown, greatest: unknown): number[] {
  const [usual, most] = [normal, greatest].map((limit) => Number.parseInt(String(limit), 10)) as [number, number];
  const limits = new Set(ALWAYS);
  if (usual > Math.min(...ALWAYS) && usual < MOST) limits.add(usual);
  if (most > Math.max(...ALWAYS)) limits.add(Math.min(most, MOST));
  return [...limits].sort((a, b) => a - b);
}
