/*
 * Rewrites the list of installed base objects after syncs of any type but INCREMENTAL, and in one
 * case empties InstallBaseLock too. All statements go to the database in one call, and a failure
 * is logged without reaching the caller.
 */
import { KLOR, withFallback } from "#lib/utils";
import { sql } from "#lib/utils/sql";
import { runAsOne } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import { insertInto } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import type { SyncManager } from "../api.ts";
import { AbstractExtension } from "./abstract-extension.ts";

const OBJECTS = ["Installed_Product", "Site", "Sub_Location"];

/** Stores which objects make up the installed base, and unlocks all of their records after a first sync. */
export class InstallBaseExtension extends AbstractExtension {
  override async perform(manager: unknown): Promise<void> {
    const type = (manager as SyncManager).getSyncType();
    if (type === "INCREMENTAL") return;
    // A failed first sync keeps the locks, and so does a CONFIG sync, which only renews the object
    // names.
    const isFilledAnew = type === "INITIAL" && !(manager as SyncManager).getState("FAILED");
    const names = OBJECTS.map((name) => KLOR.getCustomObjectName(name));
    // The old names go first, so a repeated run doesn't list an object twice.
    const statements = [
      sql`DELETE FROM InstallBaseObject`,
      ...names.map((Object_Name) => insertInto("InstallBaseObject", { Object_Name })),
      ...(isFilledAnew ? [sql`DELETE FROM InstallBaseLock`] : []),
    ];
    await withFallback(runAsOne(statements), (reason) =>
      KLOR.getLoggingService().getLogger("SYNC-EXT-InstallBase").error(reason),
    );
  }
}

KLOR.Package("com.tarvonel.client.offline.sal.model.sync.extensions").Class(
  "InstallBaseExtension",
  InstallBaseExtension,
);
