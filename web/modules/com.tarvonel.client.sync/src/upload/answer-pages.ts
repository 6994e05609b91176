/** The org's answer to an upload, which comes in pages if it is long. */
import type { ServerReply, ValueMapEntry } from "../api.ts";

interface ReplyEntry extends ValueMapEntry {
  lstInternal_Response?: ValueMapEntry[];
}

export type Page = Record<string, ValueMapEntry>;

/** The entries of an answer, by their keys. Most contain an answer of their own. */
export function pageOf({ valueMap }: ServerReply): Page {
  const entries = ((valueMap ?? []) as ReplyEntry[]).filter((entry) => entry?.key);
  return Object.fromEntries(entries.map((entry) => [entry.key, entry.lstInternal_Response?.[0] ?? entry]));
}

/** Asks for the next page, if there is one. It begins where the first of the unfinished parts has stopped. */
export function startOfNext(page: Page): ValueMapEntry[] | undefined {
  const callBack = page["CALL_BACK"];
  if (!callBack) return undefined;
  const indexes = (callBack.valueMap ?? []).flatMap(({ value }) => page[String(value)]?.valueMap ?? []);
  const value = indexes.find(({ key }) => key === "LAST_INDEX")?.value ?? 0;
  return [callBack, { key: "LAST_INDEX", value }];
}
