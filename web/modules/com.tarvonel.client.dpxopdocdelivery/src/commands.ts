/** The commands for the requests of output documents. */
import { KLOR } from "#lib/utils";
import type { Application } from "#modules/com.tarvonel.client.dpxconsole/src/impl/application";
import {
  type Answer,
  type Ask,
  Command,
  type Question,
  type RequestName,
  relay,
  responderOf,
  type Waiting,
} from "#modules/com.tarvonel.client.mvc/src/api";
import type {} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxopdocdeliveryoperations";

/** A command that passes its answer to the callback in the request. */
function callBack<Id extends RequestName>(
  operationId: Id,
  answer: (request: Ask<Id>, data: Answer<Id>) => void,
): new () => Command<Id> {
  // Each call creates a class of its own, bound to one operation and one answer function, because
  // the registrations below need a constructor.
  return class extends Command<Id> {
    override async executeAsync(request: Ask<Id>, responder?: Waiting<Answer<Id>>): Promise<void> {
      const data = await this.operate(operationId, ...([request] as Question<Id>));
      // The callback runs before the responder hears of the result, so an exception in it keeps
      // the responder waiting. If the operation itself rejects, neither is reached.
      answer(request, data);
      responderOf(responder).result(data);
    }
  };
}

/** Tells every running application that a document has changed a record. */
class NotifyDataChange extends Command<"DPXOPDOCDELIVERY.NOTIFY_DATA_CHANGE"> {
  override executeAsync(change: Ask<"DPXOPDOCDELIVERY.NOTIFY_DATA_CHANGE">): void {
    // Without a current application, or with one that can't list its console apps, the change is
    // dropped silently. An app without notifyDataChange is skipped in the same way.
    KLOR.getCurrentApplication<Application>()?.forEachConsoleApp?.((app) => {
      (app as { notifyDataChange?(request: object): void }).notifyDataChange?.(change);
    });
  }
}

const commands = KLOR.Package("com.tarvonel.client.dpxopdocdelivery.commands");
commands.Class("GetTemplate", relay("DPXOPDOCDELIVERY.GET_TEMPLATE"));
commands.Class("GetUserInfo", relay("DPXOPDOCDELIVERY.GET_USERINFO"));
commands.Class("GetDocumentMetadata", relay("DPXOPDOCDELIVERY.GET_DOCUMENT_METADATA"));
commands.Class("GetDocumentData", relay("DPXOPDOCDELIVERY.GET_DOCUMENT_DATA"));
commands.Class("GetDisplayTags", relay("DPXOPDOCDELIVERY.GET_DISPLAY_TAGS"));
commands.Class("DescribeObject", relay("DPXOPDOCDELIVERY.DESCRIBE_OBJECT"));
commands.Class("Finalize", relay("DPXOPDOCDELIVERY.FINALIZE"));
commands.Class(
  "CaptureSignature",
  callBack("DPXOPDOCDELIVERY.CAPTURE_SIGNATURE", ({ handler }, signature) => handler?.(signature)),
);
// Here the callback is taken from the answer and not from the request. That works because the
// operation copies the request, with its handler, into the answer, also when nobody has signed.
commands.Class(
  "CaptureHtmlSignature",
  callBack("DPXOPDOCDELIVERY.CAPTURE_HTML_SIGNATURE", (_request, drawn) => drawn.handler?.(drawn)),
);
commands.Class(
  "PurgeOrphanSignatures",
  callBack("DPXOPDOCDELIVERY.PURGE_ORPHAN_SIGNATURES", ({ handler }, answer) => handler?.(answer)),
);
// Calls a fixed method on the request's context, with no check as for the optional handlers above:
// a request without that context fails with a TypeError before the responder is told.
commands.Class(
  "SubmitDocument",
  callBack("DPXOPDOCDELIVERY.SUBMIT_DOCUMENT", ({ context }, answer) => context.onSubmitDocumentComplete(answer)),
);
commands.Class(
  "CreatePDF",
  callBack("DPXOPDOCDELIVERY.CREATE_PDF", ({ context }, pdf) => context.onCreatePDFComplete(pdf)),
);
commands.Class(
  "TargetUpdates",
  callBack("DPXOPDOCDELIVERY.TARGET_UPDATES", ({ context }, answer) => context.onTargetUpdatesComplete(answer)),
);
// Nobody is called back for this one, so only the responder learns that it is done.
commands.Class(
  "ViewDocument",
  callBack("DPXOPDOCDELIVERY.VIEW_DOCUMENT", () => {}),
);
commands.Class("NotifyDataChange", NotifyDataChange);
