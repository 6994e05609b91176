/** How numbers read on every screen. Set from the device's formats. */
export const numberFormat = { group: ",", decimal: "." };

/** Takes over how the device writes numbers, if it has said so. */
export function adoptNumberFormat({
  DecimalSeparator: decimal,
  ThousandSeparator: group,
}: Record<string, unknown>): void {
  if (decimal) Object.assign(numberFormat, { decimal: String(decimal), group: String(group ?? "") });
}

/** Empty for what is no number. */
export function formatNumber(value: unknown, decimals: number): string {
  if (value === "" || value === null || value === undefined || Number.isNaN(Number(value))) return "";
  const rounded = Number(value).toFixed(decimals);
  const [whole = "", rest] = (Number(rounded) === 0 ? rounded.replace("-", "") : rounded).split(".");
  const grouped = whole.replace(/\B(?=(\d{3})+$)/g, numberFormat.group);
  return rest ? `${grouped}${numberFormat.decimal}${rest}` : grouped;
}
