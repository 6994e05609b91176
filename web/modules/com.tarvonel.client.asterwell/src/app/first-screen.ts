import { withFallback } from "#lib/utils";
import { explorerSync, NeverFilled } from "#modules/com.tarvonel.client.asterwell.offline.model/src/sync-service";
import type { Application } from "./application.ts";

/** Begins with the tree, unless the device has no data of this technician yet. */
export async function openFirstScreen(application: Application): Promise<void> {
  const root = application.getRootContainer();
  if (!application.isAppEmbedded()) {
    if (!(await isFilled())) return root.handleFindAndGet({ syncType: "initial" });
    if (await explorerSync().hasUserChanged()) return root.handleChangeOfUser();
  }
  await root.meta.refresh(); // it says which fields a record shows
  root.handleHome({ type: "initialize" });
}

/**
 * Whether a first sync has ever ended. A device that can't say so counts as filled: another first sync would replace all
 * that it has.
 */
export function isFilled(): PromiseLike<boolean> {
  return withFallback(
    explorerSync()
      .getLastConfigSyncDetails()
      .then(() => true),
    (reason) => !(reason instanceof NeverFilled),
  );
}
