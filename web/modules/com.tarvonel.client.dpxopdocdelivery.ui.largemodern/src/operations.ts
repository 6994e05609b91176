/** What documents ask of the screen: package "com.tarvonel.client.dpxopdocdelivery.ui.largemodern.operations". */
import { KLOR } from "#lib/utils";
import { type Answer, type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { DocumentUtils } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxopdocdeliveryutils";
import type { KLORSignatureDialog } from "./api.ts";

type Capture = "DPXOPDOCDELIVERY.CAPTURE_HTML_SIGNATURE";
type Purge = "DPXOPDOCDELIVERY.PURGE_ORPHAN_SIGNATURES";

let open: KLORSignatureDialog | undefined;

/** Has somebody sign. A second tap of an unsteady finger opens no second dialog. */
export class CaptureHtmlSignature extends Operation<Capture> {
  protected override async perform(request: Ask<Capture>): Promise<Answer<Capture>> {
    const hasLeft = !document.getElementById(request.uniqueName); // the document, by the back key
    if (hasLeft || (open && !open.isDestroyed)) return { ...request, success: false };
    const dialog = KLOR.create("com.tarvonel.client.dpxopdocdelivery.ui.largemodern.api.KLORSignatureDialog", {
      watermark: request.watermark,
    });
    open = dialog;
    try {
      const { data } = await dialog.show().drawing;
      return { ...request, success: true, ...(data && { data, isBase64Encoded: true }) };
    } catch {
      return { ...request, success: false };
    }
  }
}

/** Removes what was signed for documents that nobody has finished. */
export class PurgeOrphanSignatures extends Operation<Purge> {
  protected override async perform(request: Ask<Purge>): Promise<Answer<Purge>> {
    await new DocumentUtils().clearOrphanSignatures();
    return request;
  }

  protected override recover(_reason: unknown, request: Ask<Purge>): Answer<Purge> {
    return request;
  }
}

const operations = KLOR.Package("com.tarvonel.client.dpxopdocdelivery.ui.largemodern.operations");
operations.Class("CaptureHtmlSignature", CaptureHtmlSignature);
operations.Class("PurgeOrphanSignatures", PurgeOrphanSignatures);
