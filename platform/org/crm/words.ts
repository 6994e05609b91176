import type { Crm } from "#org/crm/crm";
import { readData } from "#org/data-files";

/** By language and English word. */
const words = readData<Record<string, Record<string, string>>>("words");

/** Translates the names of objects, fields and choices into a person's language, where there is a translation. */
export function wordsFor({ user }: Crm): (english: string) => string {
  const known = words[String(user["LanguageLocaleKey"])] ?? {};
  return (english) => known[english] ?? english;
}
