import type { AbstractApplication, Event } from "#lib/api";
import { withFallback } from "#lib/utils";
import { host } from "#modules/com.tarvonel.client.asterwell.offline.model/src/host";
import { Facade } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";

/** The request that a text field sends to the application when its scan button is pressed. */
interface ScanRequest {
  context: object;
  onSuccess(code: string): void;
}

/** Only the application around the explorer knows whether the device can scan codes. */
export function hasScanner(): boolean {
  return host()?.KLOR.getClient().isBarCodeEnabled() ?? false;
}

/**
 * On other devices, focusing a field opens an on-screen keyboard, which covers half of the screen. A stand-alone explorer
 * always runs on a laptop.
 */
export function hasKeyboard(): boolean {
  return host()?.KLOR.getClient().isLaptop() ?? true;
}

/** Scans codes for all text fields of the page. */
export function serveScans(application: AbstractApplication): void {
  application.bind("DPXDELIVERY.SCAN_BARCODE", async ({ data }: Event<{ request: ScanRequest }>) => {
    const { context, onSuccess } = data!.request;
    const answer = await withFallback(Facade.createScanRequest().execute(), () => undefined);
    if (answer?.data && !answer.data.cancelled) onSuccess.call(context, answer.data.text);
  });
}
