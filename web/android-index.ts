// The phone's page: starts the application.
import { bootPhone } from "./pages/phone-boot.ts";

void bootPhone("dpxconsole-android-config.json");
