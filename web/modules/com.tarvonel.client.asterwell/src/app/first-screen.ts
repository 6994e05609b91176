import { withFallback } from "#lib/utils";
import { explorerSync, NeverFilled } from "#modules/com.tarvonel.client.asterwell.offline.model/src/sync-service";
import type { Application } from "./application.ts";

/** Opens the tree, or the first sync if the device has no data of this technician yet. */
export async function openFirstScreen(application: Application): Promise<void> {
  const root = application.getRootContainer();
  if (!application.isAppEmbedded()) {
    if (!(await isFilled())) return root.handleFindAndGet({ syncType: "initial" });
    if (await explorerSync().hasUserChanged()) return root.handleChangeOfUser();
  }
  await root.meta.refresh(); // the configuration says which fields a record's page shows
  root.handleHome({ type: "initialize" });
}

/**
 * Whether an initial sync has ever finished. True if that can't be found out, since another initial sync would replace all data
 * on the device.
 */
export function isFilled(): PromiseLike<boolean> {
  return withFallback(
    explorerSync()
      .getLastConfigSyncDetails()
      .then(() => true),
    (reason) => !(reason instanceof NeverFilled),
  );
}
