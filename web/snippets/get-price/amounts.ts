/** Rounding errors may leave a computed number by so much below the one that people would get. */
const NOISE = 4 * Number.EPSILON;

/** How all money and all quantities of lines are rounded and written: half a thousandth counts as a whole one. */
export function threeDecimals(value: number): string {
  return (value * (1 + NOISE)).toFixed(3);
}

/** What is left to pay once the discount is off, and then what is covered; both in percent. */
export function getBillableLinePrice(amount: number, discount: unknown, covered: unknown): string | 0 {
  const price = less(less(amount, discount), covered);
  return price < 0 ? 0 : threeDecimals(price);
}

function less(amount: number, percentage: unknown): number {
  const share = numberIn(percentage);
  return share > 0 ? amount - (amount * share) / 100 : amount;
}

/** Values come as numbers or as texts. What is no number counts as 0. */
export function numberIn(value: unknown): number {
  return Number(value) || 0;
}

/** Returns the value as it is written, or 0 for a negative one. */
export function getOnlyPositiveValue<Value>(value: Value): NonNullable<Value> | 0 {
  return value === "" || Number(value ?? 0) < 0 ? 0 : (value ?? 0);
}
