import { KLOR } from "#lib/utils";

/** Milliseconds after the end of a sync, so that the sync's own notice comes first. */
const NOTICE_DELAY = 2000;

/** Says that a sync has had a screen refreshed, if the technician still sees that screen by then. */
export function announceRefresh(text: string, isSeen: () => boolean): void {
  setTimeout(() => isSeen() && KLOR.Msg.toast({ text }), NOTICE_DELAY);
}
