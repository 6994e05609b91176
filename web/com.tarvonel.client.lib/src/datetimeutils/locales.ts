/** Month names, weekday names and formats for the languages of technicians, with the user's changes to them. */
import dayjs from "dayjs";
import customParseFormat from "dayjs/plugin/customParseFormat.js";
import localizedFormat from "dayjs/plugin/localizedFormat.js";
import updateLocale from "dayjs/plugin/updateLocale.js";
import utc from "dayjs/plugin/utc.js";
import "dayjs/locale/da.js";
import "dayjs/locale/de.js";
import "dayjs/locale/en-gb.js";
import "dayjs/locale/es.js";
import "dayjs/locale/fr.js";
import "dayjs/locale/it.js";
import "dayjs/locale/ja.js";
import "dayjs/locale/ko.js";
import "dayjs/locale/nl.js";
import "dayjs/locale/pt.js";
import "dayjs/locale/pt-br.js";
import "dayjs/locale/ru.js";
import "dayjs/locale/sv.js";
import "dayjs/locale/zh-cn.js";
import "dayjs/locale/zh-hk.js";
import "dayjs/locale/zh-tw.js";
import { firstDayOfWeek, localeOfWebView } from "#lib/datetimeutils/web-view-locale";

dayjs.extend(utc);
dayjs.extend(localizedFormat);
dayjs.extend(customParseFormat);
dayjs.extend(updateLocale);

export { dayjs };

/** Texts that replace the locale's own. */
export interface LocaleTexts {
  /** Starts with Sunday. */
  weekdaysShort?: string[];
  [text: string]: unknown;
}

/**
 * Finds the locale for a name such as "de_AT" or "zh-Hans-CN": its own, otherwise another one of its language, otherwise one made
 * from what the web view knows.
 */
export function findLocale(name: string): string | undefined {
  const [language, ...rest] = name.toLowerCase().split(/[-_]/);
  const known = Object.keys(dayjs.Ls);
  return (
    [`${language}-${rest.at(-1)}`, language].find((candidate) => known.includes(candidate!)) ??
    known.find((candidate) => candidate.startsWith(`${language}-`)) ??
    addLocale(language!)
  );
}

function addLocale(language: string): string | undefined {
  const locale = localeOfWebView(language);
  // the library accepts a function for month names, but its types don't say so
  return locale && dayjs.locale(language, locale as object, true);
}

/** Has the weeks of a locale begin as they do in the country of a name such as "de_AT". */
export function setWeekStart(locale: string, name: string): void {
  const weekStart = firstDayOfWeek(name);
  if (weekStart !== undefined) changeTexts(locale, { weekStart });
}

export function changeTexts(locale: string, texts: LocaleTexts): void {
  dayjs.updateLocale(locale, texts);
}
