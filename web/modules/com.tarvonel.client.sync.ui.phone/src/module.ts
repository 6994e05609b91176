/** The first sync on phones. */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import "./initial-sync-view.ts";

KLOR.Package("com.tarvonel.client.sync.ui.phone.impl").Class("Module", class Module extends ModuleActivator {});
