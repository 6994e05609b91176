import type { Command } from "./abstract-client.ts";
import { declareRequests, plainRequest, type RequestsOf } from "./plain-request.ts";
import { ServiceRequest } from "./service-request.ts";

interface Message {
  appName: string;
  /** JSON text. */
  externalRequest: string;
}

/** Asks whether another application is installed: `data` is the JSON text of [{Installed}]. */
class CheckExternalRequest extends ServiceRequest<Pick<Message, "appName">, { data: string }> {
  override _commandFor({ appName }: Pick<Message, "appName">): Command {
    return { type: "CHECKEXTERNAL", parameters: { AppName: appName || "" } };
  }
}

class SendExternalRequest extends ServiceRequest<Message> {
  override _commandFor({ appName, externalRequest }: Message): Command {
    return {
      type: "SENDEXTERNAL",
      parameters: { AppName: appName || "", externalRequest: externalRequest || "" },
    };
  }
}

export interface DataAccess {
  method: "SELECT" | "UPDATE" | "REBASE" | "CLEARLOCKS";
  objectName?: string;
  userName?: string;
  query?: string;
  fields?: object[];
  criteria?: object[];
  records?: object[];
  recordIds?: string[];
}

/** Reads or changes the other application's data. `data` is a text, which `readDataAccessReply` reads. */
class DataAccessAPIRequest extends ServiceRequest<DataAccess, { data: string }> {
  override _commandFor({ method, ...parameters }: DataAccess): Command {
    return { type: "DATAACCESSAPI", method, parameters };
  }
}

/** Requests that only laptops support: for the other application, the encrypted database and the windows. */
const laptopRequests = {
  CheckExternalRequest,
  SendExternalRequest,
  DataAccessAPIRequest,
  /** `handler` names the global function that takes the other application's messages. */
  SetExternalHandlerRequest: plainRequest<{ handler: string }>("SETEXTERNALHANDLER", { handler: "" }),
  /** Brings the window to the front. */
  ApplicationFocusRequest: plainRequest<{ handler?: string } | undefined>("APPLICATIONFOCUS", { handler: "" }),
  /** Encrypts or decrypts the database, as the org demands. `data` is the JSON text of {restartApp}. */
  EncryptDecryptRequest: plainRequest<undefined, { data: string }>("ENCRYPT_OR_DECRYPT"),
  AppRestartRequest: plainRequest("APP_RESTART"),
};

export interface LaptopRequests extends RequestsOf<typeof laptopRequests> {}

declareRequests(laptopRequests);
