/** Further digits of a fraction in memory are rounding errors: 3 times 1.1 is 3.3000000000000003 there. */
const SIGNIFICANT_DIGITS = 15;

export function withoutRoundingErrors(number: number): number {
  return Number.isInteger(number) ? number : Number(number.toPrecision(SIGNIFICANT_DIGITS));
}
