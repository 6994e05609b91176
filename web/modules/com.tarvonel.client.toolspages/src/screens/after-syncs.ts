/** What the tools' screens do after the end of a sync. */
import { syncManager, type View } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { syncEnds } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/sync-end";

/** Milliseconds that the sync manager needs after a sync to finish its own work. */
const SETTLED = 1000;

export function refreshSoon(view: View, refresh = () => view.onShow()): void {
  setTimeout(() => view.isDestroyed || refresh(), SETTLED);
}

/**
 * Starts a sync. If another one has begun before the technician answered, it gives way and starts after that one, unless they
 * have left the screen.
 */
export async function startInTurn(
  view: View,
  type: string,
  start: () => Promise<void>,
  giveWay?: () => void,
): Promise<void> {
  await start();
  const running = syncManager().getSyncType();
  if (!running || running === type) return;
  giveWay?.();
  await syncEnds();
  if (view.__isCurrent) await startInTurn(view, type, start, giveWay);
}
