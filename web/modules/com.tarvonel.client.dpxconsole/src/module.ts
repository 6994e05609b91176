/*
 * Imports the console's modules for their side effects and registers the activator class by name,
 * which keeps its latest instance in a static field.
 */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import "./api.ts";
import "./commands.ts";
import { Constants } from "./constants.ts";
import "./toolbar-menu.ts";
import "./expressionbridge.ts";
import "./impl/application.ts";
import "./impl/composition-engine.ts";
import "./ui/view-composition.ts";
import "./utils.ts";

class Module extends ModuleActivator {
  static instance?: Module;
  protected override _logger = KLOR.getLoggingService().getLogger("CONSOLE-IMPL");

  constructor() {
    super();
    Module.instance = this;
  }

  override afterInitialize(): void {
    // Without a preferences service, the logging key is skipped and startup goes on.
    KLOR.getClient().getServiceInstance("com.tarvonel.client.preferences")?.addPreferenceKey(Constants.PREF_LOGGING);
  }
}

KLOR.Package("com.tarvonel.client.dpxconsole.impl").Class("Module", Module);
