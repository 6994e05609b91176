// The explorer's page: in a window of the application, or alone.
import { external } from "./mobile/gearlens/external.ts";
import { GEARLENS_ZEPHRA_BRIDGE } from "./mobile/gearlens/grv-zephra-bridge.ts";
import { loadApplication } from "./pages/load-application.ts";

const isEmbedded = parent !== window;
if (isEmbedded) {
  Object.defineProperty(globalThis, "external", { value: external, configurable: true });
  Object.assign(globalThis, { GEARLENS_ZEPHRA_BRIDGE });
  // the page around it has to hear of a sideways swipe, and keeps the browser from going back
  document.documentElement.style.overscrollBehavior = "auto";
}

loadApplication({
  configData: "asterwell-embedded-config.json",
  appParams: { "app-type": isEmbedded ? "embedded" : "external" },
  loadVersion: __KLOR_LOAD_VERSION__,
});
