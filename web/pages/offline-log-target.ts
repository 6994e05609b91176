import type { AbstractLogTarget } from "#lib/services";
import type { AbstractClient } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";

interface Page {
  /** Set by hand to show on the page itself what is logged before the container listens. */
  debugEnabled?: boolean;
}

/** Declares the log target that sends lines to the container. The framework has to be loaded before. */
export function declareOfflineLogTarget(): void {
  const services = KLOR.Package("com.tarvonel.client.lib.services") as unknown as {
    AbstractLogTarget: typeof AbstractLogTarget;
  };
  class OfflineLogTarget extends services.AbstractLogTarget {
    override log(message: unknown): void {
      try {
        sendToContainer(this.textOf(message));
      } catch {
        // a page without a container can't send its lines anywhere
      }
    }
  }
  KLOR.Package("com.tarvonel.client.offline.utils").Class("OfflineLogTarget", OfflineLogTarget);
}

function sendToContainer(message: string): void {
  const client = KLOR.getClass("com.tarvonel.client.nativeservice.Client", true) as typeof AbstractClient | undefined;
  if (client) client.execute({ type: "TRACE", parameters: { message, async: true } });
  else if ((globalThis as Page).debugEnabled) showOnPage(message);
}

/** Shows a line on the page. The container's client finds it there when it starts, and sends it on. */
function showOnPage(message: string): void {
  if (!KLOR._debugDiv) {
    KLOR._debugDiv = document.createElement("div");
    document.body.append(KLOR._debugDiv);
  }
  KLOR._debugDiv.append(message, document.createElement("br"));
}
