/*
 * Counts the runs that need the device awake and switches its auto-lock only when the first begins
 * and the last ends. Laptops get a service request, other clients a call to the page's plugin, if
 * there is one.
 */
import type { Logger } from "#lib/services/logging";
import { KLOR } from "#lib/utils";
import { Facade } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";

interface Page {
  KLORPlugin?: { preventAutoLock(): unknown; donotPreventAutoLock(): unknown };
}

/** Keeps the device from locking itself, which would cut off a sync, until the last run has ended. */
export class AutoLock {
  #runs = 0;

  constructor(private readonly logger: Logger) {}

  prevent(): void {
    if (this.#runs++ === 0) this.#tell(true);
  }

  allow(): void {
    // Each call must match an earlier prevent(). With two runs the count goes 1, 2, 1, 0 and the
    // lock returns at 0; a surplus call is ignored, so the count can't become negative.
    if (this.#runs > 0 && --this.#runs === 0) this.#tell(false);
  }

  #tell(isPrevented: boolean): void {
    if (String(KLOR.getClient().getApplicationParameter("client-type")).toLowerCase() !== "laptop") {
      const { KLORPlugin } = globalThis as Page;
      if (isPrevented) KLORPlugin?.preventAutoLock();
      else KLORPlugin?.donotPreventAutoLock();
      return;
    }
    const label = isPrevented
      ? "Disabling Auto Lock during Sync Progress"
      : "Clearing Auto Lock Setting as Sync Completed or Stopped";
    const request = isPrevented ? Facade.createDisableAutoSleepRequest() : Facade.createEnableAutoSleepRequest();
    request
      .execute()
      .done(() => this.logger.info(`${label} request was Successful`))
      .fail(() => this.logger.error(`${label} request Failed`));
  }
}
