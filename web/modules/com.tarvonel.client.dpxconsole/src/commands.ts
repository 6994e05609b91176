/*
 * Registers the console's commands, and the classes that take their answers, by name in one
 * package. Most are made by `relay` or `tellCaller` from a single string; the one for the texts is
 * written out because it hands success and failure to the same method, together with a value that
 * it has kept since its construction.
 */
import { KLOR } from "#lib/utils";
import { Responder, relay, tellCaller } from "#modules/com.tarvonel.client.mvc/src/api";
import type { TranslationService } from "./utils/translation-service.ts";

/** What starts an application of another module, and goes on with `proceed` once the texts are loaded. */
interface Starting {
  /**
   * After a success `error` is undefined, after a failure `texts` is; `proceed` comes back
   * unchanged in both cases.
   */
  onRetrieveDisplayTags(texts: TranslationService | undefined, error: unknown, proceed: unknown): void;
}

class RetrieveDisplayTagsResponder extends Responder {
  constructor(
    private readonly starting: Starting,
    private readonly proceed: unknown,
  ) {
    super();
  }

  override result(texts: TranslationService): void {
    this.starting.onRetrieveDisplayTags(texts, undefined, this.proceed);
  }

  override fault(error: unknown): void {
    this.starting.onRetrieveDisplayTags(undefined, error, this.proceed);
  }
}

const commands = KLOR.Package("com.tarvonel.client.dpxconsole.commands");
commands.Class("GetUserInfoResponder", tellCaller("onGetUserInfoCompleted"));
commands.Class("RetrieveDisplayTagsResponder", RetrieveDisplayTagsResponder);
commands.Class("GetUserInfo", relay("DPXCONSOLE.GET_USERINFO"));
commands.Class("GetAppInfo", relay("DPXCONSOLE.GET_APP_INFO"));
commands.Class("RetrieveDisplayTags", relay("DPXCONSOLE.RETRIEVE_DISPLAY_TAGS"));
commands.Class("SignOutUser", relay("DPXCONSOLE.SIGNOUT"));
commands.Class("ScanBarcode", relay("DPXDELIVERY.SCAN_BARCODE"));
