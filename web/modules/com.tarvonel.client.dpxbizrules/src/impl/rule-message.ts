import { DatetimeUtil } from "#lib/datetimeutils";
import { KLOR } from "#lib/utils";
import { formatNumber } from "#toolkit/fields/number-format";

/** Each "<", with the whole tag if it begins one. */
const TAG = /<(?:(?=[a-z/!?])(\/?)([a-z][a-z\d]*)?[^>]*>)?/gi;
const FORBIDDEN = /^(object|script|style|link|embed)/i;
/** The style sheets remove the bullets and numbers of lists. These styles restore them. */
const LIST_STYLES = new Map([
  ["li", "list-style: inherit; margin: 0.25em 0"],
  ["ol", "list-style: decimal; margin: 0.5em 0 0.5em 2em"],
  ["ul", "list-style: disc; margin: 0.5em 0 0.5em 2em"],
]);

/**
 * Keeps bold words and lists in a message, and removes everything that could run a script. No other "<" stays: with what comes
 * to stand behind it, it could begin a tag.
 */
export function withSafeMarkup(message: string): string {
  return message.replace(TAG, (found, slash: string | undefined, name: string | undefined) => {
    if (found === "<") return "&lt;";
    if (!name || (!slash && FORBIDDEN.test(name))) return "";
    const style = !slash && LIST_STYLES.get(name.toLowerCase());
    return style ? `<${name} style="${style}">` : `<${slash}${name}>`;
  });
}

/** A value as screens show it. Where there are no screens, there are no formats either, and the value stays as it is stored. */
export function shown(value: unknown, type: string | undefined): string {
  const text = String(value ?? "");
  if (!text || !KLOR.getCreateHelper("klor.store")) return text;
  switch (type) {
    case "date":
      return DatetimeUtil.getFormattedDatetime(text, DatetimeUtil.getDefaultDateFormat());
    case "datetime":
      return DatetimeUtil.getFormattedDatetime(DatetimeUtil.convertToTimezone(text));
    case "int":
    case "double":
      return formatNumber(text, text.split(".")[1]?.length ?? 0);
    default:
      return text;
  }
}
