import { KLOR } from "#lib/utils";
import { loadGoogleMaps } from "#modules/com.tarvonel.client.ui.components.largemodern.calendar/src/map/google-maps";
import type { MapService } from "#modules/com.tarvonel.client.ui.components.largemodern.calendar/src/map/map-service";

declare global {
  /** Where the deployment has its map service, and the id under which that knows the product. The container sets it. */
  var mapScript: { address: string; clientId: string } | undefined;
}

/** Milliseconds. */
const PATIENCE = 30_000;

let loading: Promise<void> | undefined;

/** Puts the map service on the page, once. It comes from nowhere but the address that the deployment names. */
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
  // an office that has a key there is known by that, and refused with an id that the service doesn't know
  if (!address.searchParams.has("key")) address.searchParams.set("client", mapScript!.clientId);
  address.searchParams.set("sensor", "true");
  address.searchParams.set("channel", (device?.["device-platform"] ?? "").toLowerCase());
  const silence = new Promise<never>((_, reject) => setTimeout(reject, PATIENCE, new Error("It doesn't come")));
  globalThis.mapService = await Promise.race([bringService(address.href), silence]);
}

/**
 * Runs the service's script once: a second run would disturb it. What the script loads may fail later, when the signal is lost.
 */
async function bringService(address: string): Promise<MapService> {
  if (!globalThis.google) await KLOR.cachedScript(address);
  if (!globalThis.google) throw new Error("Its script has brought no service");
  return loadGoogleMaps(google!);
}
