// The page for both phones and tablets: the container tells which of them it is.
import { bootPhone, letScreenTurn } from "./pages/phone-boot.ts";

const { isTablet } = globalThis; // a phone's container may leave it out

if (isTablet) document.addEventListener("deviceready", letScreenTurn, { once: true });

void bootPhone(isTablet ? "dpxconsole-largemodern-config.json" : "dpxconsole-android-config.json");
