/*
 * Starts the runtime when the client reports READY: the constructor binds the handler, which calls
 * catchFailures before the start. The bare imports matter for what their files do on loading;
 * jsee.ts, for one, adds its functions to KLOR and `$EXPR`.
 */
import { catchFailures, ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import { Constants } from "./constants.ts";
import { Runtime } from "./impl/runtime.ts";
import "./api.ts";
import "./impl/named-instance-service.ts";
import "./impl/preferences.ts";
import "./impl/theme-service.ts";
import "./jsee.ts";

class Module extends ModuleActivator {
  override readonly _logger = KLOR.getLoggingService().getLogger("CLIENT-RUNTIME");
  /**
   * Takes `_logger`, so it has to stay below that field.
   */
  readonly #runtime = new Runtime(this._logger);

  constructor() {
    super();
    KLOR.getClient().bind("READY", this.#handleReady, this);
  }

  override afterInitialize(): void {
    KLOR.getClient().getServiceInstance("com.tarvonel.client.preferences")?.addPreferenceKey(Constants.PREF_KEY_THEME);
  }

  #handleReady(): void {
    this._logger.info("Client ready to run!");
    catchFailures();
    this.#runtime.start();
  }
}

KLOR.Package("com.tarvonel.client.runtime.impl").Class("Module", Module);
