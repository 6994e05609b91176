/** Month names, weekday names and formats of the languages that technicians work in, and what the user changes about them. */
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

/** Texts that take the place of the locale's own. */
export interface LocaleTexts {
  /** From Sunday on. */
  weekdaysShort?: string[];
  [text: string]: unknown;
}

/** The locale for a name such as "de_AT" or "zh-Hans-CN". From then on its weeks begin when they do in that country. */
export function findLocale(name: string): string | undefined {
  const found = findTexts(name);
  const weekStart = found && firstDayOfWeek(name);
  if (weekStart !== undefined) changeTexts(found!, { weekStart });
  return found;
}

/** The locale whose texts serve a name: its own, else one of its language. The web view helps out where none is above. */
function findTexts(name: string): string | undefined {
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
  // the library takes month names that depend on the format, but its types don't know it
  return locale && dayjs.locale(language, locale as object, true);
}

export function changeTexts(locale: string, texts: LocaleTexts): void {
  dayjs.updateLocale(locale, texts);
}
