// The phone's page: starts the application, scaled so that the layout for a small phone fills every screen.
import { bootPhone } from "./pages/phone-boot.ts";

/** The screen that the phone's layout is drawn for. */
const REFERENCE = { width: 360, height: 567 };

document.addEventListener("deviceready", () => {
  const { clientWidth, clientHeight, style } = document.documentElement;
  if (nativeBridge.device.platform === "iOS") return;
  style.zoom = String(Math.min(clientWidth / REFERENCE.width, clientHeight / REFERENCE.height));
});

void bootPhone("dpxconsole-android-config.json");
