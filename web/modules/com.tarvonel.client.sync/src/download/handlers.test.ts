/*
 * Checks that steps which replace `trigger` and don't await their question still have their
 * handler called, and that the run ends well. Each step is registered under its key in `steps`.
 * The shared handler notes step names in `told`, which must match those keys in order.
 */
import { expect, it, onTestFinished } from "vitest";
import { KLOR } from "#lib/utils";
import { startOrg } from "#org/org";
import type { SyncStep } from "../sync-step.ts";
import { WorkingDevice } from "../upload/testing/working-device.ts";
import { SyncGetAdvDownloadCriteria } from "./get-advanced-criteria.ts";
import { SyncGetDownloadCriteria } from "./get-download-criteria.ts";
import { SyncGetEvents } from "./get-events.ts";

const told: string[] = [];

/** In the style of plain scripts: it returns nothing. */
function handler(this: SyncStep): void {
  // `this` is the step only if the caller binds it; a bare call would throw here.
  told.push(this.getName());
}

const steps = {
  Events: class extends SyncGetEvents {
    override trigger(): void {
      void this._syncGetEvents({ eventName: "EVENT_SYNC", handler });
    }
  },
  Criteria: class extends SyncGetDownloadCriteria {
    override trigger(): void {
      void this._syncGetDownloadCriteria({ eventName: "DOWNLOAD_CREITERIA_SYNC", handler });
    }
  },
  AdvancedCriteria: class extends SyncGetAdvDownloadCriteria {
    override trigger(): void {
      void this._syncGetAdvDownloadCriteria({ insertHandler: handler, deleteHandler: handler });
    }
  },
};

it("call the handlers of offices' steps, and let the run go on", async () => {
  const org = await startOrg();
  const device = await WorkingDevice.startAtNewOrg(org);
  onTestFinished(async () => {
    device.stop();
    await org.stop();
  });
  const api = KLOR.Package("com.tarvonel.client.sync.api");
  for (const [name, step] of Object.entries(steps)) api.Class(name, step);
  expect(await device.sync(Object.keys(steps).map((name) => [name]))).toBe(true);
  // The advanced step passes the handler twice, so a name may be noted repeatedly; the set keeps
  // the first of each.
  expect([...new Set(told)]).toEqual(Object.keys(steps));
});
