import { KLOR } from "#lib/utils";
import { loadGoogleMaps } from "#modules/com.tarvonel.client.ui.components.largemodern.calendar/src/map/google-maps";
import type { MapService } from "#modules/com.tarvonel.client.ui.components.largemodern.calendar/src/map/map-service";

declare global {
  /**
   * The address of the deployment's map service, and the id by which the service knows the product. The container sets both.
   */
  var mapScript: { address: string; clientId: string } | undefined;
}

/** Milliseconds. */
const PATIENCE = 30_000;

let loading: Promise<void> | undefined;

/** Loads the map service, once, and only from the address that the deployment gives. */
export async function loadMapService(): Promise<void> {
  if (globalThis.mapService) return;
  loading ??= loadScript();
  try {
    await loading;
  } finally {
    loading = undefined;
  }
}

async function loadScript(): Promise<void> {
  if (!globalThis.mapScript) throw new Error("The deployment names no map service");
  const device = KLOR.getClient().getApplicationParameter<{ "device-platform"?: string }>("device-info");
  const address = new URL(mapScript!.address);
  // a key identifies the office, which the service would refuse if an unknown client id were sent, too
  if (!address.searchParams.has("key")) address.searchParams.set("client", mapScript!.clientId);
  address.searchParams.set("sensor", "true");
  address.searchParams.set("channel", (device?.["device-platform"] ?? "").toLowerCase());
  const silence = new Promise<never>((_, reject) => setTimeout(reject, PATIENCE, new Error("It doesn't come")));
  globalThis.mapService = await Promise.race([bringService(address.href), silence]);
}

/**
 * Runs the service's script once: a second run would disturb it. The parts that it loads itself may fail later, if the
 * connection is lost.
 */
async function bringService(address: string): Promise<MapService> {
  if (!globalThis.google) await KLOR.cachedScript(address);
  if (!globalThis.google) throw new Error("Its script has brought no service");
  return loadGoogleMaps(google!);
}
