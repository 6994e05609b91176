/*
 * Checks that loading the map service ends after a lost connection, and that a later attempt
 * succeeds without running the script again.
 */
import { expect, it, vi } from "vitest";
import "#lib/framework";
import { KLOR } from "#lib/utils";
import { loadMapService } from "./map-script.ts";

it("gives up when the signal is lost in the middle, and goes on from there with the next look at the map", async () => {
  vi.useFakeTimers();
  vi.spyOn(KLOR, "getClient").mockReturnValue({ getApplicationParameter: () => undefined } as never);
  // Never settles, like a download whose connection is gone.
  const importLibrary = vi.fn().mockReturnValue(new Promise(() => {}));
  const [Geocoder, DirectionsService, OverlayView] = [class {}, class {}, class {}];
  const runScript = vi.spyOn(KLOR, "cachedScript").mockImplementation(() => {
    Object.assign(globalThis, { google: { maps: { importLibrary, Geocoder, DirectionsService, OverlayView } } });
    return new KLOR.Deferred().resolve();
  });
  globalThis.mapScript = { address: "https://maps.example/script?key=1", clientId: "" };

  const isLoaded = loadMapService().then(
    () => true,
    () => false,
  );
  // Twice the 30 seconds that the loader waits.
  await vi.advanceTimersByTimeAsync(60_000);
  importLibrary.mockResolvedValue({});
  // The string wins only if loading is still pending, so the test fails instead of hanging.
  expect(await Promise.race([isLoaded, "waits for ever"])).toBe(false);
  await loadMapService();
  expect(globalThis.mapService).toBeDefined();
  // The global left by the first attempt makes the second skip the script.
  expect(runScript).toHaveBeenCalledTimes(1);
});
