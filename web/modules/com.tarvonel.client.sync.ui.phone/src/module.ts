/** The first sync on phones. */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import { ConcreteConsoleApp } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import "./initial-sync-view.ts";

const phone = "com.tarvonel.client.sync.ui.phone";
KLOR.Package(`${phone}.impl`).Class("Module", class Module extends ModuleActivator {});
/** Some configurations name a separate application for the first sync. */
KLOR.Package(`${phone}.console`)["InitialSyncConsoleImpl"] = ConcreteConsoleApp;
