import type { Crm } from "#org/crm/crm";
import { readData } from "#org/data-files";

/** By language and English word. */
const words = readData<Record<string, Record<string, string>>>("words");

/** Tells a person in their language what objects, fields and choices are called, as far as somebody has translated it. */
export function wordsFor({ user }: Crm): (english: string) => string {
  const known = words[String(user["LanguageLocaleKey"])] ?? {};
  return (english) => known[english] ?? english;
}
