import { KLOR } from "#lib/utils";
import { relay } from "#modules/com.tarvonel.client.mvc/src/api";
import type { TranslationService } from "./utils/translation-service.ts";

/** The contents of the about screen. */
export interface AppInfo {
  version: string;
  server_version: string;
  org_type: string;
  /** The display tag that says which kind of org it is. */
  org_tag: string;
  user_name: string;
  user_login: string;
}

declare module "#modules/com.tarvonel.client.mvc/src/api" {
  interface Requests {
    "DPXCONSOLE.GET_USERINFO": { ask: object; answer: Record<string, unknown> };
    "DPXCONSOLE.GET_APP_INFO": { ask: object; answer: AppInfo };
    "DPXCONSOLE.RETRIEVE_DISPLAY_TAGS": { ask: { moduleIds: object[] }; answer: TranslationService };
    "DPXCONSOLE.SIGNOUT": { ask: object };
    /** Scans a code and passes it to the field that asked for it. */
    "DPXDELIVERY.SCAN_BARCODE": { ask: { context: object; onSuccess(code: string): void } };
  }
}

const commands = KLOR.Package("com.tarvonel.client.dpxconsole.commands");
commands.Class("GetUserInfo", relay("DPXCONSOLE.GET_USERINFO"));
commands.Class("GetAppInfo", relay("DPXCONSOLE.GET_APP_INFO"));
commands.Class("RetrieveDisplayTags", relay("DPXCONSOLE.RETRIEVE_DISPLAY_TAGS"));
commands.Class("SignOutUser", relay("DPXCONSOLE.SIGNOUT"));
commands.Class("ScanBarcode", relay("DPXDELIVERY.SCAN_BARCODE"));
