import { KLOR } from "#lib/utils";
import type { ShellApplication } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { type Answer, type Ask, Command, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { documentUtils } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxopdocdeliveryutils";
import { translate } from "#toolkit/core/texts";
import type { SignatureDialog } from "./signature-dialog.ts";

type Capture = "DPXOPDOCDELIVERY.CAPTURE_HTML_SIGNATURE";
type Purge = "DPXOPDOCDELIVERY.PURGE_ORPHAN_SIGNATURES";

/**
 * Registers what documents need from the screen, under the name of a module of screens: signing, and reporting a missing
 * template.
 */
export function registerOperations(module: string): void {
  const operations = KLOR.Package(`${module}.operations`);
  operations.Class(
    "CaptureHtmlSignature",
    class extends CaptureHtmlSignature {
      protected readonly __dialog = `${module}.api.KLORSignatureDialog`;
    },
  );
  operations.Class("PurgeOrphanSignatures", PurgeOrphanSignatures);
  KLOR.Package(`${module}.commands`).Class("MissingTemplate", MissingTemplate);
}

/** The dialog in which somebody is signing. */
let open: SignatureDialog | undefined;

/** Lets somebody sign. An accidental second tap doesn't open a second dialog. */
abstract class CaptureHtmlSignature extends Operation<Capture> {
  /** The name of the dialog's class, which an office may replace for signature pads of its own. */
  protected abstract readonly __dialog: string;

  protected override async perform(request: Ask<Capture>): Promise<Answer<Capture>> {
    const { element } = request;
    // the back key may have closed the document meanwhile, which is covered first
    const hasLeft = element && (!element.isConnected || element.closest("[inert]"));
    if (hasLeft || (open && !open.isDestroyed)) return { ...request, success: false };
    const { watermark } = request;
    open = KLOR.create<SignatureDialog>(this.__dialog, { watermark });
    try {
      const { data } = await open.show({ watermark });
      const handler = coverUntilStored(request.handler);
      return { ...request, handler, success: true, ...(data && { data, isBase64Encoded: true }) };
    } catch (reason) {
      if (reason) KLOR.getLoggingService().getLogger("DPXOPDOCDELIVERY").error(reason); // a closed dialog has none
      return { ...request, success: false };
    } finally {
      open = undefined;
    }
  }
}

/** Covers the screen until the signature is stored: a document finished earlier would lack it. */
function coverUntilStored(store: Ask<Capture>["handler"]): Ask<Capture>["handler"] {
  return async (drawn) => {
    const view = KLOR.getCurrentApplication<ShellApplication>()!.getCurrentView();
    view?.blockApplication();
    try {
      await store?.(drawn);
    } finally {
      view?.unblockApplication();
    }
  };
}

/** Removes the signatures of documents that nobody has finished. */
class PurgeOrphanSignatures extends Operation<Purge> {
  protected override async perform(request: Ask<Purge>): Promise<Answer<Purge>> {
    await documentUtils().clearOrphanSignatures(request.except);
    return request;
  }

  protected override recover(_reason: unknown, request: Ask<Purge>): Answer<Purge> {
    return request;
  }
}

/** A document that has nothing to show, mostly without its template. The technician is told so, and goes back. */
class MissingTemplate extends Command<"DPXOPDOCDELIVERY.MISSING_TEMPLATE"> {
  override async executeAsync({ reason }: Ask<"DPXOPDOCDELIVERY.MISSING_TEMPLATE">): Promise<void> {
    const view = KLOR.getCurrentApplication<ShellApplication>()?.getCurrentView();
    await KLOR.Msg.alert({
      title: translate("DPXDELIVERY.TAG0045", "Error"),
      text: reason ?? translate("DPXDELIVERY.TAG0089", "Unable to open document. Template is missing!"),
      buttons: [
        { itemId: "OK", text: translate("DPXDELIVERY.TAG0066", "OK"), ui: "klor-button-square", cls: "x-main-button" },
      ],
    });
    (view as { exit?(): void } | undefined)?.exit?.(); // a document may also stand on another module's screen
  }
}
