/** Finishes a document that was filled in and signed. */
import { Event } from "#lib/api";
import { KLOR } from "#lib/utils";
import { type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { translateWords } from "#toolkit/core/texts";
import { usesDialog } from "../dpxopdocdeliveryutils/capture-signature.ts";
import { findDocumentProcess } from "../dpxopdocdeliveryutils/document-process.ts";
import { logger } from "../dpxopdocdeliveryutils/logger.ts";
import { documentUtils, NOT_STORED } from "../dpxopdocdeliveryutils.ts";
import { getConsole } from "../utils/colleagues.ts";
import { explainNoRoom } from "../utils/files/no-room.ts";
import type { CapturedSignature, FinishedDocument } from "./requests.ts";

/** Never answers if the pad is closed without a change. */
export class CaptureSignature extends Operation<"DPXOPDOCDELIVERY.CAPTURE_SIGNATURE"> {
  protected override async perform(place: Ask<"DPXOPDOCDELIVERY.CAPTURE_SIGNATURE">): Promise<CapturedSignature> {
    const utils = documentUtils();
    const isDrawn = await usesDialog();
    // The answer comes through the signed callback and not from what the capture method returns,
    // so the promise stays pending until that callback is called. A failure settles it through
    // failed instead.
    return new Promise((signed, failed) => {
      const capture = isDrawn ? utils.captureHtmlSignature : utils.captureDeviceSignature;
      // Taking the method off utils loses its receiver, so call passes it back in. Promise.resolve
      // accepts a plain result as well as a promise, so that catch works on either.
      Promise.resolve(capture.call(utils, place, signed)).catch(failed);
    });
  }
}

/** Doesn't answer the request: the document has its own callbacks for its screen. */
export class Finalize extends Operation<"DPXOPDOCDELIVERY.FINALIZE"> {
  override performAsync(document: FinishedDocument): void {
    void this.#finish(document);
  }

  async #finish(document: FinishedDocument): Promise<void> {
    const { processId: ProcessId, recordId: RecordId, htmlContent: HTMLContent, sourceRecord: SourceRecord } = document;
    const finished = { ProcessId, RecordId, HTMLContent, SourceRecord };
    const close = () => void this.#close(document);
    const utils = documentUtils();
    try {
      // Both ways get the same close callback, so notifying, closing the page and syncing don't
      // depend on who makes the document. Awaiting here is what brings a rejection into the catch
      // below.
      await (isMadeByServer() ? utils.finalizeRemote(finished, close) : utils.finalizeLocal(finished, close));
    } catch (reason) {
      logger().error(`A document could not be finished: ${reason}`);
      // A lookup that fails as well must not keep the technician from hearing about the document.
      // The message then names the process by its id: "REPORT" instead of "Report".
      const process = await findDocumentProcess(ProcessId).catch(() => undefined);
      const message = translateWords(NOT_STORED, { name: process?.name ?? ProcessId }) + explainNoRoom(reason);
      document.requestFailed?.handler.call(document.requestFailed.context, message);
    }
  }

  /** Asynchronous, so that a fault of the screen doesn't count as one of the document, which is stored by now. */
  async #close({ processId, recordId, requestClose }: FinishedDocument): Promise<void> {
    KLOR.getLoggingService().getLogger("OFFLINE-SAL-MODEL-PlatformSpecifics").info("PDF Generated Successfully!");
    const request = { processId, recordId };
    // Listeners hear of the change first, then the page is asked to close, and the sync is started
    // last. A document without requestClose skips just that step.
    getConsole()?.triggerEvent(new Event("DPXOPDOCDELIVERY.NOTIFY_DATA_CHANGE", undefined, { request }));
    requestClose?.handler.call(requestClose.context);
    this._performAggressiveSync();
  }

  /**
   * Without a console, or with one that has no sync, this does nothing and the document simply
   * stays stored.
   */
  _performAggressiveSync(): void {
    getConsole()?.getSyncImpl?.()?.performAggressiveSync();
  }
}

/**
 * String() makes the parameter count whether it is the text "true" or the boolean; a missing one
 * becomes "undefined" and so means no. Laptops take the local way even if the parameter is "true".
 */
function isMadeByServer(): boolean {
  const client = KLOR.getClient();
  return String(client.getApplicationParameter("klor-mobile")) === "true" && !client.isLaptop();
}

/** Does nothing, since devices don't create drafts. */
export class CreatePDF extends Operation<"DPXOPDOCDELIVERY.CREATE_PDF"> {
  override performAsync(): void {}
}

const operations = KLOR.Package("com.tarvonel.client.offline.sal.model.dpxopdocdelivery.operations");
operations.Class("CaptureSignature", CaptureSignature);
operations.Class("Finalize", Finalize);
operations.Class("CreatePDF", CreatePDF);
