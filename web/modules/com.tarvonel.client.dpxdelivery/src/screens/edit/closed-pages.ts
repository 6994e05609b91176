import type { Event as BusEvent } from "#lib/api";
import { KLOR } from "#lib/utils";
import { deleteFilesOfLostPages } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/files/delete-attachments";
import { Cache } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/cache";
import { lostAnswers } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/fields/checklist-answers";
import {
  isChecklist,
  isRecordGone,
  readUnsavedPages,
  type UnsavedPage,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/unsaved-pages";
import { translatePageWords } from "#toolkit/core/texts";
import { quoted } from "../../engine/input-notices.ts";
import { textsIn } from "../../engine.ts";

const KEY = "UNSAVED_WORK";

/** Work that gets lost when its page closes before it is saved. */
interface OpenWork {
  /** The page's title. */
  readonly title: string;
}

const openWork = new Set<OpenWork>();

/** If the device shuts down before the page is saved, the technician is told at the next start. */
export function noteOpenWork(work: OpenWork): void {
  if (openWork.has(work)) return;
  openWork.add(work);
  write();
}

export function forgetOpenWork(work: OpenWork): void {
  if (openWork.delete(work)) write();
}

/** Tells the technician about closed pages at the start and after configuration syncs, which may remove pages' processes. */
export function watchClosedPages(): void {
  let isWatching = false;
  KLOR.getClient().bind("CONSOLE_APPS_REGISTERED", () => {
    void tellOfClosedPages();
    if (isWatching) return; // apps are registered again once the office's texts are loaded
    isWatching = true;
    const syncs = KLOR.getClient().getServiceInstance("com.tarvonel.client.syncmanager");
    syncs?.bind("SYNC_COMPLETED", ({ data }: BusEvent<{ syncType?: string }>) => {
      if (data?.syncType !== "CONFIG" || openWork.size > 0) return;
      readUnsavedPages()
        .then(tellOfLostPages)
        .catch((reason) => logger().error(reason));
    });
  });
}

/**
 * Tells the technician which pages were open when the application ended, and deletes the files of new records that were lost.
 */
export async function tellOfClosedPages(): Promise<void> {
  if (openWork.size > 0) return; // the stored titles are those of pages that are open now
  deleteFilesOfLostPages().catch((reason) => logger().error(reason));
  const drafts = await readUnsavedPages();
  void tellOfLostPages(drafts);
  const closed = await Cache.readObjectFromDBCache<string[]>(KEY);
  if (!closed?.length) return;
  write();
  // if the power went just after a save, there is no draft to continue with
  const pages = drafts.filter((draft) => draft.hasProcess && !isChecklist(draft));
  const areGone = await Promise.all(pages.map(isRecordGone));
  if (areGone.includes(false)) tellOfClosed(closed);
  await tellOfDeleted(pages.filter((_, at) => areGone[at]));
}

/** The input stays stored: if the office brings a record back, its page shows it again. */
async function tellOfDeleted(pages: UnsavedPage[]): Promise<void> {
  const texts = pages.flatMap(({ value }) => textsIn(JSON.parse(value)));
  const text = translatePageWords("Somebody has deleted the record on whose page you had typed this: {{texts}}");
  const title = translatePageWords("Changes Not Saved");
  if (texts.length > 0) await KLOR.Msg.alert({ title, text: KLOR.string.substitute(text, { texts: quoted(texts) }) });
}

/** The keys of drafts whose texts are on screen right now. */
const beingTold = new Set<string>();

/** Shows what was typed on pages that the office has since removed, so that the technician can write it down elsewhere. */
async function tellOfLostPages(drafts: UnsavedPage[]): Promise<void> {
  const lost = drafts.filter(({ key, hasProcess }) => !hasProcess && !beingTold.has(key));
  for (const { key } of lost) beingTold.add(key);
  const texts = lost.flatMap((draft) => {
    const { writtenAt: _, before: __, ...input } = JSON.parse(draft.value);
    return isChecklist(draft) ? lostAnswers(input, []) : textsIn(input);
  });
  const text = translatePageWords("The office has taken away the page on which you had typed this: {{texts}}");
  const title = translatePageWords("Changes Not Saved");
  if (texts.length > 0) await KLOR.Msg.alert({ title, text: KLOR.string.substitute(text, { texts: quoted(texts) }) });
  for (const { key } of lost) {
    await Cache.deleteFromDBCache(key);
    beingTold.delete(key);
  }
}

function write(): void {
  if (openWork.size > 0) addEventListener("beforeunload", askToStay);
  else removeEventListener("beforeunload", askToStay);
  void Cache.writeObjectToDBCache(
    KEY,
    [...openWork].map(({ title }) => title),
  );
}

/** Makes the browser ask before it leaves the page. */
function askToStay(event: Event): void {
  event.preventDefault();
}

export function tellOfClosed(pages: string[]): void {
  const text = translatePageWords(
    "{{pages}} was closed before it was saved. Open it again to go on with your changes.",
  );
  void KLOR.Msg.alert({
    title: translatePageWords("Changes Not Saved"),
    text: KLOR.string.substitute(text, { pages: quoted(pages) }),
  });
}

function logger() {
  return KLOR.getLoggingService().getLogger("dpxdelivery.ui.editview");
}
