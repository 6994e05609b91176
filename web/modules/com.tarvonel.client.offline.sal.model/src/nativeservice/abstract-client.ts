import { BaseObject } from "#lib/api";
import { KLOR } from "#lib/utils";
import type { ServiceResponse } from "./service-response.ts";

/** The command that a request sends to the container. */
export interface Command {
  type: RequestType | "LOG" | "CLIENT_INFO";
  /** For requests to the laptop's other application: what to do with its data. */
  method?: string;
  /** The operation, for types that have several. */
  operation?: string;
  parameters?: CommandParameters;
  callback?: { handler: (response: ServiceResponse) => void; context?: unknown };
}

/** `async: false` asks for an immediate answer, but it still comes after the call has returned. */
export type CommandParameters = Record<string, unknown> & { async?: boolean };

export type RequestType =
  "LOCALEFORMAT" | Exclude<keyof typeof AbstractClient, "prototype" | "create" | "execute" | "LOCALE_FORMAT">;

/** Carries commands to the container. The module for the container at hand supplies `execute`. */
export class AbstractClient extends BaseObject {
  static readonly HTTP = "HTTP";
  static readonly SQL = "SQL";
  static readonly FILE = "FILE";
  static readonly TRACE = "TRACE";
  static readonly REPORT = "REPORT";
  static readonly UPLOAD = "UPLOAD";
  static readonly DOWNLOAD = "DOWNLOAD";
  static readonly LOGININFO = "LOGININFO";
  static readonly LOCALE_FORMAT = "LOCALEFORMAT";
  static readonly GENERATEAPIKEY = "GENERATEAPIKEY";
  static readonly INSTALLATIONS = "INSTALLATIONS";
  static readonly SIGNATURECAPTURE = "SIGNATURECAPTURE";
  static readonly SIGNATUREDEVICECHECK = "SIGNATUREDEVICECHECK";
  static readonly CONNECTIVITY = "CONNECTIVITY";
  static readonly GENERATEPDF = "GENERATEPDF";
  static readonly SIGNOUT = "SIGNOUT";
  static readonly EXIT = "EXIT";
  static readonly SMS = "SMS";
  static readonly EMAIL = "EMAIL";
  static readonly SHARE = "SHARE";
  static readonly TEL = "TEL";
  static readonly GEO = "GEO";
  static readonly SCAN = "SCAN";
  static readonly BROWSER = "BROWSER";
  static readonly SENDEXTERNAL = "SENDEXTERNAL";
  static readonly CHECKEXTERNAL = "CHECKEXTERNAL";
  static readonly SETEXTERNALHANDLER = "SETEXTERNALHANDLER";
  static readonly APPLICATIONFOCUS = "APPLICATIONFOCUS";
  static readonly LOCATION_TRACKING = "LOCATION_TRACKING";
  static readonly DEVICEINFO = "DEVICEINFO";
  static readonly ENCRYPT_OR_DECRYPT = "ENCRYPT_OR_DECRYPT";
  static readonly APP_RESTART = "APP_RESTART";
  static readonly DATAACCESSAPI = "DATAACCESSAPI";
  static readonly GETSETTINGVALUE = "GETSETTINGVALUE";
  static readonly DISABLEAUTOLOCK = "DISABLEAUTOLOCK";
  static readonly ENABLEAUTOLOCK = "ENABLEAUTOLOCK";

  static execute(_command: Command): unknown {
    return undefined;
  }
}

KLOR.Package("com.tarvonel.client.offline.sal.model.nativeservice").Class("AbstractClient", AbstractClient);
