/** Reports on a laptop's syncs and errors. */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import "./appdata/app-data.ts";
import { LogTarget } from "./appdata/log-target.ts";
import "./usagedataapi/usage-info.ts";

class Module extends ModuleActivator {
  /** The logging service creates the target as soon as it finds the class, and the target then listens to the sync manager. */
  override afterInitialize(): void {
    KLOR.Package("com.tarvonel.client.usage.appdata").Class("LogTarget", LogTarget);
    KLOR.getLoggingService().generateMissingLogTargets();
  }
}

KLOR.Package("com.tarvonel.client.usage.impl").Class("Module", Module);
