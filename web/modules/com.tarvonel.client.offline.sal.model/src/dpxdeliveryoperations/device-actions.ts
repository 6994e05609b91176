/** Opens phone numbers, addresses, links and files on the device. */
import { KLOR } from "#lib/utils";
import { type Answer, type Ask, Operation, responderOf, type Waiting } from "#modules/com.tarvonel.client.mvc/src/api";
import { translateWords } from "#toolkit/core/texts";
import { Facade } from "../nativeservice.ts";
import { getConsole } from "../utils/colleagues.ts";
import { openLink } from "../utils/open-link.ts";

export class OpenBrowser extends Operation<"DPXDELIVERY.OPEN_BROWSER"> {
  protected override perform({ link }: Ask<"DPXDELIVERY.OPEN_BROWSER">): undefined {
    // perform has returned before the link opens, so a failure has to be handled here. Its message
    // is translated and shown to the technician as information.
    openLink(link).catch(({ message }: Error) => {
      const text = translateWords(message);
      getConsole()?.getApplicationMessageUIHandler().showMessage({ type: "INFO", text });
    });
  }
}

export class OpenTelephone extends Operation<"DPXDELIVERY.OPEN_TELEPHONE"> {
  protected override perform({ phone }: Ask<"DPXDELIVERY.OPEN_TELEPHONE">): undefined {
    Facade.createTELRequest().execute({ phone });
  }
}

export class OpenSMS extends Operation<"DPXDELIVERY.OPEN_SMS"> {
  protected override perform({ phone }: Ask<"DPXDELIVERY.OPEN_SMS">): undefined {
    Facade.createSMSRequest().execute({ phone });
  }
}

export class OpenEmail extends Operation<"DPXDELIVERY.OPEN_EMAIL"> {
  protected override perform({ address }: Ask<"DPXDELIVERY.OPEN_EMAIL">): undefined {
    Facade.createEmailRequest().execute({ address });
  }
}

/** Shows a file in the device's viewer for its type, if there is one. */
export class OpenFile extends Operation<"DPXDELIVERY.OPEN_FILE"> {
  /**
   * The promise is handed back, so the result of opening the file becomes the answer. The
   * operations above return nothing and don't wait for the device.
   */
  protected override perform({ file }: Ask<"DPXDELIVERY.OPEN_FILE">): PromiseLike<boolean> {
    return file.execute();
  }
}

type Sharing = "DPXDELIVERY.SHARE_ATTACHMENTS";

/** Responds at once, and again when the device is done. Both times, the screen reloads its list. */
export class ShareAttachments extends Operation<Sharing> {
  /**
   * Overrides performAsync instead of perform, because a single return value couldn't answer
   * twice. The caller may pass no responder, which is why responderOf stands in between.
   */
  override performAsync({ attachments }: Ask<Sharing>, waiting?: Waiting<Answer<Sharing>>): void {
    const responder = responderOf(waiting);
    const sharing = canShare()
      ? Facade.createShareRequest().execute({ files: attachments })
      : Facade.createEmailRequest().execute({ attachmentFiles: attachments });
    // This answer doesn't wait for the device, so it says nothing about whether the files were
    // shared.
    responder.result(true);
    // Runs after a failure too, so a caller also hears true when the technician backs out of
    // sharing.
    sharing.always(() => responder.result(true));
  }
}

/**
 * The pattern covers the whole name in either case: "Android" and "ios" can share, while "windows"
 * or a missing platform becomes an empty or other text that doesn't match and leads to an email.
 */
function canShare(): boolean {
  const device = KLOR.getClient().getApplicationParameter<{ "device-platform"?: string }>("device-info");
  return /^(ios|android)$/i.test(device?.["device-platform"] ?? "");
}

const operations = KLOR.Package("com.tarvonel.client.offline.sal.model.dpxdelivery.operations");
operations.Class("OpenBrowser", OpenBrowser);
operations.Class("OpenTelephone", OpenTelephone);
operations.Class("OpenSMS", OpenSMS);
operations.Class("OpenEmail", OpenEmail);
operations.Class("OpenFile", OpenFile);
operations.Class("ShareAttachments", ShareAttachments);
