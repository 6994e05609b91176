import { DatetimeUtil } from "#lib/datetimeutils";
import { Cache } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { SideRun } from "./side-run.ts";
import type { SyncService } from "./sync-service.ts";

/** How long a report may take: a device that never says where it is must not hold up all later ones. */
const PATIENCE = 60_000;

/** Reports the technician's position beside other runs. No screen hears of it. */
export class LocationRun {
  #side?: SideRun;

  constructor(private readonly manager: SyncService) {}

  get isRunning(): boolean {
    return Boolean(this.#side);
  }

  start(): void {
    if (this.#side) return;
    if (!this.manager.isLocationTrackingEnabled()) {
      this.manager.logger.info("Location Tracking is NOT Enabled for this User By Admin");
      return;
    }
    const startedAt = DatetimeUtil.getTimestampWithSaveFormat();
    const end = (status: "Success" | "Failed") => {
      if (this.#side !== side) return;
      clearTimeout(limit);
      this.#side = undefined;
      if (status === "Failed") side.stop();
      Cache.writeToDBCache("SYNC_STATUS.LOCATION", status);
      Cache.writeToDBCache("LAST_SYNC_TIME.LOCATION", startedAt);
      this.manager.autoLock.allow();
    };
    const failures = ["SYNC_ERROR", "SYNC_CONNECTION_LOSS"];
    const side = new SideRun({
      group: ["SyncLocationData"],
      listener: { dispatchEvent: (name) => failures.includes(name) && end("Failed") },
      onCompleted: () => end("Success"),
    });
    const limit = setTimeout(() => end("Failed"), PATIENCE);
    this.#side = side;
    this.manager.autoLock.prevent();
    side.start();
  }
}
