/** Where a page keeps unsaved input, so that it is back when the process is opened after a power cut. */
import { isStored } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/reading/read-record";
import { Draft, keysOfDrafts } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/draft";
import { currentIdOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import { PAGE_INPUT } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/page-input";
import { stillNewIn, type UnsavedInput } from "./unsaved-input.ts";

export type PageDraft = Draft<UnsavedInput>;

/** What a draft belongs to. A record that is created from nothing has no id. */
export interface Drafted {
  recordId?: string;
  processId?: string;
}

/** One process may be open for several new records at once. All drafts but the first then have a number, such as ".2". */
export function pageDraft({ recordId, processId }: Drafted, number = ""): PageDraft {
  return new Draft(() => `${keyBegin(recordId)}${number}.${processId}`);
}

function keyBegin(recordId?: string): string {
  return `${PAGE_INPUT}${currentIdOf(recordId) ?? ""}`;
}

/** The keys of the drafts that are stored for a page. */
export async function storedDrafts({ recordId, processId }: Drafted): Promise<string[]> {
  const keys = await keysOfDrafts(`${keyBegin(recordId)}.`);
  return keys.filter((key) => key.endsWith(`.${processId}`));
}

/** A page takes the first stored draft that no other page is using. After it has saved its record, it starts a new one. */
export function chooseDraft(
  drafted: Drafted,
  { stored, inUse, isSaved }: { stored: string[]; inUse: string[]; isSaved: boolean },
): PageDraft {
  const [begin, end] = [keyBegin(drafted.recordId), `.${drafted.processId}`];
  const left = isSaved ? [] : stored.filter((key) => !inUse.includes(key));
  const [number] = left.map((key) => key.slice(begin.length, -end.length)).sort();
  let draft = pageDraft(drafted, number);
  if (number !== undefined) return draft;
  for (let count = 2; [...stored, ...inUse].includes(draft.keyOf()); count++) draft = pageDraft(drafted, `.${count}`);
  return draft;
}

/** Returns nothing if the power went just after a new record was saved, or if a stored record is gone. */
export async function readInput(draft: PageDraft): Promise<UnsavedInput | undefined> {
  const stored = await draft.read();
  const input = stored && stillNewIn(stored);
  if (stored && !input) draft.forget();
  if (!input) return undefined;
  const { values, before } = input.header;
  return (await isStored(values.Id!)) === Boolean(before) ? input : undefined;
}
