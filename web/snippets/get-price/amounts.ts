/** The relative error by which rounding may leave a computed number below the exact one. */
const NOISE = 4 * Number.EPSILON;

/** Rounds money and quantities to three decimals, as lines store them. Half a thousandth is rounded up. */
export function threeDecimals(value: number): string {
  return (value * (1 + NOISE)).toFixed(3);
}

/** Returns the amount less the discount, and then less the covered share. Both are percentages. */
export function getBillableLinePrice(amount: number, discount: unknown, covered: unknown): string | 0 {
  const price = less(less(amount, discount), covered);
  return price < 0 ? 0 : threeDecimals(price);
}

function less(amount: number, percentage: unknown): number {
  const share = numberIn(percentage);
  return share > 0 ? amount - (amount * share) / 100 : amount;
}

/** Values may be numbers or texts. Anything that isn't a number counts as 0. */
export function numberIn(value: unknown): number {
  return Number(value) || 0;
}

/** Returns the value as it is, or 0 if it is negative or missing. */
export function getOnlyPositiveValue<Value>(value: Value): NonNullable<Value> | 0 {
  return value === "" || Number(value ?? 0) < 0 ? 0 : (value ?? 0);
}
