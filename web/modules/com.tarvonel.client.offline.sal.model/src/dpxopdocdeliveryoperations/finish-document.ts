/** Finishes a document that was filled in and signed. */
import { Event } from "#lib/api";
import { KLOR } from "#lib/utils";
import { type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { translateWords } from "#toolkit/core/texts";
import { type DocumentProcess, findDocumentProcess } from "../dpxopdocdeliveryutils/document-process.ts";
import { logger } from "../dpxopdocdeliveryutils/logger.ts";
import { DocumentUtils, NOT_STORED } from "../dpxopdocdeliveryutils.ts";
import { getConsole } from "../utils/colleagues.ts";
import { explainNoRoom } from "../utils/files/no-room.ts";
import type { CapturedSignature, FinishedDocument } from "./requests.ts";

export class CaptureSignature extends Operation<"DPXOPDOCDELIVERY.CAPTURE_SIGNATURE"> {
  protected override perform(place: Ask<"DPXOPDOCDELIVERY.CAPTURE_SIGNATURE">): Promise<CapturedSignature> {
    return new DocumentUtils().captureSignature(place);
  }
}

/** Doesn't answer the request: the document has its own callbacks for its screen. */
export class Finalize extends Operation<"DPXOPDOCDELIVERY.FINALIZE"> {
  override performAsync(document: FinishedDocument): void {
    void this.#finish(document);
  }

  async #finish(document: FinishedDocument): Promise<void> {
    const { processId, recordId, requestClose, requestFailed } = document;
    let process: DocumentProcess | undefined;
    let showResult: () => void;
    try {
      process = await findDocumentProcess(processId);
      // a new configuration may have removed the process while the customer was signing: then it changes no record
      showResult = await new DocumentUtils().finalize(document, process?.id ?? "");
    } catch (reason) {
      logger().error(`A document could not be finished: ${reason}`);
      const message = translateWords(NOT_STORED, { name: process?.name ?? processId }) + explainNoRoom(reason);
      return requestFailed?.handler.call(requestFailed.context, message);
    }
    KLOR.getLoggingService().getLogger("OFFLINE-SAL-MODEL-PlatformSpecifics").info("PDF Generated Successfully!");
    const request = { processId, recordId };
    getConsole()?.triggerEvent(new Event("DPXOPDOCDELIVERY.NOTIFY_DATA_CHANGE", undefined, { request }));
    requestClose?.handler.call(requestClose.context);
    this._performAggressiveSync();
    showResult();
  }

  _performAggressiveSync(): void {
    getConsole()?.getSyncImpl?.()?.performAggressiveSync();
  }
}

/** Does nothing, since devices don't create drafts. */
export class CreatePDF extends Operation<"DPXOPDOCDELIVERY.CREATE_PDF"> {
  override performAsync(): void {}
}

const operations = KLOR.Package("com.tarvonel.client.offline.sal.model.dpxopdocdelivery.operations");
operations.Class("CaptureSignature", CaptureSignature);
operations.Class("Finalize", Finalize);
operations.Class("CreatePDF", CreatePDF);
