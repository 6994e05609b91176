/** How all screens write numbers. Set from the device's formats. */
export const numberFormat = { group: ",", decimal: "." };

/**
 * Adopts the device's decimal and thousands separators, if it has reported them. A blank as separator becomes a non-breaking
 * one.
 */
export function adoptNumberFormat({
  DecimalSeparator: decimal,
  ThousandSeparator: group,
}: Record<string, unknown>): void {
  if (!decimal) return;
  numberFormat.decimal = String(decimal);
  numberFormat.group = String(group ?? "").replace(/\s/, "\u00a0");
}

/** Writes a number for people. Returns an empty text if the value isn't a number. */
export function formatNumber(value: unknown, decimals: number): string {
  if (value === "" || value === null || value === undefined || Number.isNaN(Number(value))) return "";
  const rounded = Number(value).toFixed(decimals);
  const [whole = "", rest] = (Number(rounded) === 0 ? rounded.replace("-", "") : rounded).split(".");
  const grouped = whole.replace(/\B(?=(\d{3})+$)/g, numberFormat.group);
  return rest ? `${grouped}${numberFormat.decimal}${rest}` : grouped;
}

/** Whether a number has more digits before the point than a field takes. 0 stands for no limit. */
export function hasTooManyDigits(number: unknown, digits = 0): boolean {
  return digits > 0 && Math.abs(Number(number)) >= 10 ** digits;
}

/** Arabic, Persian and Japanese keyboards have their own digits and separators, and some texts have a true minus sign. */
export function inLatinDigits(written: string): string {
  return written
    .replace(/[٠-٩۰-۹０-９]/g, (digit) => String(digit.charCodeAt(0) & 15))
    .replace(/٫/g, numberFormat.decimal === "," ? "," : ".")
    .replace(/．/g, ".")
    .replace(/[،，]/g, ",")
    .replace(/٬/g, "")
    .replace(/[−－]/g, "-");
}

/** Whether a text has only characters that occur in numbers. */
export function isNumeric(written: string): boolean {
  return /^[-+\d.,e]*$/i.test(inLatinDigits(written));
}

/** Writes a number that has a decimal point with the device's decimal separator. */
export function inOwnSigns(number: string): string {
  return number.replace(".", numberFormat.decimal);
}

/**
 * Reads a number as people write it, and returns it with a decimal point and no other separator. People use the separators of
 * their own language on any device, so one that can't group thousands is taken for the decimal one.
 */
export function readNumber(written: string, precision?: number | null): string {
  const text = inLatinDigits(written).replace(/e(?![-+]?\d)|[^-+\d.,e]/gi, "");
  const [, before = text, sign, decimals = ""] = /^(.*)([.,])(.*)$/.exec(text) ?? [];
  if (!sign) return text;
  const mayGroup = sign === numberFormat.group || (sign === "," && numberFormat.decimal === ".");
  const whole = before.replace(/[.,]/g, "");
  const [first, ...groups] = before.split(/[.,]/);
  if (groups.length > 0) {
    const isAgain = before.includes(sign);
    // in India 1,50,000 is a number too, and 1,50,000.50
    const hasPairs = isAgain ? sign === "," && mayGroup : sign === "." && groups.at(-1)!.length === 3;
    const isGrouped = groups.every(({ length }) => length === 3 || (length === 2 && hasPairs));
    if (!isGrouped || !canBeGrouped(first)) return readNumber(before + decimals, precision);
    return isAgain ? whole + decimals : `${whole}.${decimals}`;
  }
  // in a field for three decimals or more, a German 1.234 may mean either
  const isGroup = (precision ?? 3) < 3 ? /^\d{3}/.test(decimals) : sign === "," && /^\d{3}$/.test(decimals);
  return mayGroup && isGroup && canBeGrouped(first) ? whole + decimals : `${whole}.${decimals}`;
}

/** Whether a group of thousands can follow these digits: in 0,500 and 1234,567 the comma must be a decimal one. */
function canBeGrouped(start = ""): boolean {
  return /^[-+]?[1-9]\d{0,2}$/.test(start);
}
