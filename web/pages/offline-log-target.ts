import type { AbstractLogTarget } from "#lib/services";

interface Page {
  /** Set by hand, to see on the page itself what is logged before the container listens. */
  debugEnabled?: boolean;
}

/** Declares the log target that hands lines to the container. The framework has to be there already. */
export function declareOfflineLogTarget(): void {
  const services = KLOR.Package("com.tarvonel.client.lib.services") as unknown as {
    AbstractLogTarget: typeof AbstractLogTarget;
  };
  class OfflineLogTarget extends services.AbstractLogTarget {
    override log(message: unknown): void {
      try {
        sendToContainer(String(message));
      } catch {
        // logging never fails its caller
      }
    }
  }
  KLOR.Package("com.tarvonel.client.offline.utils").Class("OfflineLogTarget", OfflineLogTarget);
}

function sendToContainer(message: string): void {
  const facade = KLOR.getClass("com.tarvonel.client.offline.sal.model.nativeservice.Facade", true) as
    | { createTraceRequest(): { execute(trace: { message: string }): unknown } }
    | undefined;
  const canSend = facade && KLOR.getClass("com.tarvonel.client.nativeservice.Client", true);
  if (canSend) facade.createTraceRequest().execute({ message });
  else if ((globalThis as Page).debugEnabled) showOnPage(message);
}

/** The lines wait on the page; the container's client sends them on when it starts. */
function showOnPage(message: string): void {
  if (!KLOR._debugDiv) {
    KLOR._debugDiv = document.createElement("div");
    document.body.append(KLOR._debugDiv);
  }
  KLOR._debugDiv.append(message, document.createElement("br"));
}
