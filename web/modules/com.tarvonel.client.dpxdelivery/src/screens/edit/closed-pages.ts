import type { Event as BusEvent } from "#lib/api";
import { escapeMarkup, KLOR } from "#lib/utils";
import type { View } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { deleteFilesOfLostPages } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/files/delete-attachments";
import { Cache } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/cache";
import {
  ANSWER_INPUT,
  lostAnswers,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/fields/checklist-answers";
import { DRAFT } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/draft";
import { isTableInDatabase } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/object-maps";
import { execQuery } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import { PAGE_INPUT } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/page-input";
import { translatePageWords } from "#toolkit/core/texts";
import { textsIn } from "../../engine.ts";

const KEY = "UNSAVED_WORK";

/** What the open pages with unsaved work are called. */
const titles = new Map<object, string>();

/** From now on the technician hears of it if the device goes off before the page is saved. */
export function noteUnsavedWork(page: object, title: string): void {
  if (titles.has(page)) return;
  titles.set(page, title);
  write();
}

/** A page on which work can get lost. */
interface EditedPage {
  noteInput(elsewhere?: Record<string, unknown>): void;
}

/** Views over a page share its engine. */
const pages = new WeakMap<object, EditedPage>();

export function takeInputFor(engine: object, page: EditedPage): void {
  pages.set(engine, page);
}

/** What is typed in a view over a page is work on that page, also before the page gets it. */
export function watchTyping(view: View, take?: () => Record<string, unknown>): void {
  const note = () => noteInputOver(view, take?.());
  for (const event of ["input", "change"]) {
    view.element.addEventListener(event, note, { signal: view.lifetime });
  }
}

export function noteInputOver(view: View, elsewhere?: Record<string, unknown>): void {
  pages.get(view.deliveryEngine!)?.noteInput(elsewhere);
}

export function hasUnsavedWork(page: object): boolean {
  return titles.has(page);
}

export function titleOfUnsavedWork(page: object): string | undefined {
  return titles.get(page);
}

/** The work has been saved, or given up. */
export function forgetUnsavedWork(page: object): void {
  if (titles.delete(page)) write();
}

/** The page has gone without being asked, as when a sync replaces its data. */
export function tellOfClosedPage(page: object): void {
  const title = titles.get(page);
  forgetUnsavedWork(page);
  if (title) tell([title]);
}

/** Tells of them at the start and after each configuration sync, which closes pages before it takes their processes away. */
export function watchClosedPages(): void {
  let isWatching = false;
  KLOR.getClient().bind("CONSOLE_APPS_REGISTERED", () => {
    void tellOfClosedPages();
    if (isWatching) return; // apps are registered anew with the office's texts
    isWatching = true;
    const syncs = KLOR.getClient().getServiceInstance("com.tarvonel.client.syncmanager");
    syncs?.bind("SYNC_COMPLETED", ({ data }: BusEvent<{ syncType?: string }>) => {
      if (data?.syncType !== "CONFIG" || titles.size > 0) return;
      readDrafts()
        .then(tellOfLostPages)
        .catch((reason) => logger().error(reason));
    });
  });
}

/** For the start: says which pages the end of the application has closed, and gives up the files of those that are lost. */
export async function tellOfClosedPages(): Promise<void> {
  if (titles.size > 0) return; // what is stored is open
  deleteFilesOfLostPages().catch((reason) => logger().error(reason));
  const drafts = await readDrafts();
  void tellOfLostPages(drafts);
  const closed = await Cache.readObjectFromDBCache<string[]>(KEY);
  if (!closed?.length) return;
  write();
  // none is left where the power went just after a save
  if (drafts.some(({ key, hasProcess }) => hasProcess && !isChecklist(key))) tell(closed);
}

interface StoredDraft {
  key: string;
  value: string;
  /** False when the office has taken it away since: then no page shows the draft any more. */
  hasProcess: number;
}

async function readDrafts(): Promise<StoredDraft[]> {
  if (!isTableInDatabase("SFProcess")) return [];
  const isKnown = "SELECT 1 FROM SFProcess WHERE key LIKE '%.' || process_unique_id";
  const query = `SELECT key, value, EXISTS (${isKnown}) OR NOT EXISTS (SELECT 1 FROM SFProcess) AS hasProcess
    FROM ClientCache WHERE key LIKE '${DRAFT}${PAGE_INPUT}%' OR key LIKE '${DRAFT}${ANSWER_INPUT}%'`;
  return execQuery<StoredDraft>({ query });
}

function isChecklist(key: string): boolean {
  return key.startsWith(DRAFT + ANSWER_INPUT);
}

/** The keys of drafts that the technician is just reading about. */
const beingTold = new Set<string>();

/** The technician can still write it down elsewhere. */
async function tellOfLostPages(drafts: StoredDraft[]): Promise<void> {
  const lost = drafts.filter(({ key, hasProcess }) => !hasProcess && !beingTold.has(key));
  for (const { key } of lost) beingTold.add(key);
  const texts = lost.flatMap(({ key, value }) => {
    const { writtenAt: _, ...input } = JSON.parse(value);
    return isChecklist(key) ? lostAnswers(input, []) : textsIn(input);
  });
  const text = translatePageWords("The office has taken away the page on which you had typed this: {{texts}}");
  const quoted = texts.map((each) => `"${escapeMarkup(each)}"`).join(", ");
  const title = translatePageWords("Changes Not Saved");
  if (texts.length > 0) await KLOR.Msg.alert({ title, text: KLOR.string.substitute(text, { texts: quoted }) });
  for (const { key } of lost) {
    await Cache.deleteFromDBCache(key);
    beingTold.delete(key);
  }
}

function write(): void {
  if (titles.size > 0) addEventListener("beforeunload", askToStay);
  else removeEventListener("beforeunload", askToStay);
  void Cache.writeObjectToDBCache(KEY, [...titles.values()]);
}

/** The browser then asks before it leaves the page. */
function askToStay(event: Event): void {
  event.preventDefault();
}

function tell(closed: string[]): void {
  const text = translatePageWords(
    "{{pages}} was closed before it was saved. Open it again to go on with your changes.",
  );
  void KLOR.Msg.alert({
    title: translatePageWords("Changes Not Saved"),
    text: KLOR.string.substitute(text, { pages: closed.map((title) => `"${escapeMarkup(title)}"`).join(", ") }),
  });
}

function logger() {
  return KLOR.getLoggingService().getLogger("dpxdelivery.ui.editview");
}
