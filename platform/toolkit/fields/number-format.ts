/** How numbers read on every screen. Set from the device's formats. */
export const numberFormat = { group: ",", decimal: "." };

/** Empty for what is no number. */
export function formatNumber(value: unknown, decimals: number): string {
  if (value === "" || value === null || value === undefined || Number.isNaN(Number(value))) return "";
  const [whole = "", rest] = Number(value).toFixed(decimals).split(".");
  const grouped = whole.replace(/\B(?=(\d{3})+$)/g, numberFormat.group);
  return rest ? `${grouped}${numberFormat.decimal}${rest}` : grouped;
}
