/** The command client for every container that offers the global object `external`, on laptops and phones alike. */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import { Client } from "#modules/com.tarvonel.client.native.laptop/src/client";

export { Client };

declare module "#lib/utils/klor" {
  interface Klor {
    /** Log lines that could not be sent yet. */
    _debugDiv?: HTMLElement;
  }
}

export class Module extends ModuleActivator {
  override initialize(): void {
    const waiting = KLOR._debugDiv;
    if (!waiting) return;
    for (const message of waiting.innerHTML.split(/<br\s*\/?>/i)) {
      Client.execute({ type: "TRACE", parameters: { message } });
    }
    waiting.remove();
    delete KLOR._debugDiv;
  }
}

KLOR.Package("com.tarvonel.client.native.laptop.impl").Class("Module", Module);
