// The explorer's page, for a window of the application or for the explorer alone.
import { external } from "./mobile/gearlens/external.ts";
import { GEARLENS_ZEPHRA_BRIDGE } from "./mobile/gearlens/grv-zephra-bridge.ts";
import { loadApplication } from "./pages/load-application.ts";

const isEmbedded = parent !== window;
if (isEmbedded) {
  Object.defineProperty(globalThis, "external", { value: external, configurable: true });
  Object.assign(globalThis, { GEARLENS_ZEPHRA_BRIDGE });
  // let the surrounding page notice sideways swipes: it keeps the browser from going back
  document.documentElement.style.overscrollBehavior = "auto";
}

loadApplication({
  configData: "asterwell-embedded-config.json",
  appParams: { "app-type": isEmbedded ? "embedded" : "external" },
  loadVersion: __KLOR_LOAD_VERSION__,
});
