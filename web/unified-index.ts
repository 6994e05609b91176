// One page for phones and tablets: the container says which it is.
import { bootPhone, letScreenTurn } from "./pages/phone-boot.ts";

if (isTablet) document.addEventListener("deviceready", letScreenTurn, { once: true });

void bootPhone(isTablet ? "dpxconsole-largemodern-config.json" : "dpxconsole-android-config.json");
