import type { Translations } from "../utils/colleagues.ts";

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
    "DPXCONSOLE.RETRIEVE_DISPLAY_TAGS": { ask: { moduleIds: object[] }; answer: Translations };
    "DPXCONSOLE.SIGNOUT": { ask: object };
    /** Scans a code and passes it to the field that asked for it. */
    "DPXDELIVERY.SCAN_BARCODE": { ask: { context: object; onSuccess(code: string): void } };
  }
}
