import { BaseObject } from "#lib/api";
import type { Logger } from "#lib/services/logging";
import { Deferred, KLOR, type Outcome } from "#lib/utils";
import type { AbstractClient, Command } from "./abstract-client.ts";
import type { DeviceRequests } from "./device-requests.ts";
import type { DocumentRequests } from "./document-requests.ts";
import type { FileRequest } from "./file-request.ts";
import type { HTTPRequest } from "./http-request.ts";
import type { LaptopRequests } from "./laptop-requests.ts";
import type { ServiceRequest } from "./service-request.ts";
import { hasSucceeded, ServiceRequestError, type ServiceResponse } from "./service-response.ts";
import type { SessionRequests } from "./session-requests.ts";
import type { SQLRequest } from "./sql-request.ts";

/**
 * Every request by the name of its class. A module that brings its own puts the class on the same package and adds it
 * here, so that `createRequest` knows it:
 *
 *     declare module "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice/facade" {
 *       interface ServiceRequests {
 *         PrintRequest: PrintRequest;
 *       }
 *     }
 */
export interface ServiceRequests extends SessionRequests, DeviceRequests, DocumentRequests, LaptopRequests {
  SQLRequest: SQLRequest;
  HTTPRequest: HTTPRequest;
  FileRequest: FileRequest;
}

/**
 * The one door to the container: the local database, the server, the files and the device.
 *
 *     const { data: open } = await Facade.createSQLRequest().execute({
 *       query: "SELECT Id, Subject FROM Task WHERE OwnerId = ? AND Status <> ?",
 *       queryBinds: [userId, "Completed"],
 *     });
 */
export class Facade extends BaseObject {
  static readonly createSQLRequest = creatorOf("SQLRequest");
  static readonly createHTTPRequest = creatorOf("HTTPRequest");
  static readonly createFileRequest = creatorOf("FileRequest");
  static readonly createConnectivityRequest = creatorOf("ConnectivityRequest");

  static readonly createLoginInfoRequest = creatorOf("LoginInfoRequest");
  static readonly createLocaleFormatRequest = creatorOf("LocaleFormatRequest");
  static readonly createDeviceInfoRequest = creatorOf("DeviceInfoRequest");
  static readonly createGetSettingValueRequest = creatorOf("GetSettingValueRequest");
  static readonly createGenerateApiKeyRequest = creatorOf("GenerateApiKeyRequest");
  static readonly createInstallationsRequest = creatorOf("InstallationsRequest");
  static readonly createTraceRequest = creatorOf("TraceRequest");
  static readonly createSignOutRequest = creatorOf("SignOutRequest");
  static readonly createExitRequest = creatorOf("ExitRequest");

  static readonly createLocationTrackingRequest = creatorOf("LocationTrackingRequest");
  static readonly createSMSRequest = creatorOf("SMSRequest");
  static readonly createEmailRequest = creatorOf("EmailRequest");
  static readonly createShareRequest = creatorOf("ShareRequest");
  static readonly createTELRequest = creatorOf("TELRequest");
  static readonly createGEORequest = creatorOf("GEORequest");
  static readonly createScanRequest = creatorOf("ScanRequest");
  static readonly createBrowserRequest = creatorOf("BrowserRequest");
  static readonly createDisableAutoSleepRequest = creatorOf("DisableAutoLock");
  static readonly createEnableAutoSleepRequest = creatorOf("EnableAutoLock");

  static readonly createSignatureDeviceCheckRequest = creatorOf("SignatureDeviceCheckRequest");
  static readonly createSignatureCaptureRequest = creatorOf("SignatureCaptureRequest");
  static readonly createPDFRequest = creatorOf("GeneratePDFRequest");
  static readonly createReportRequest = creatorOf("ReportRequest");
  static readonly createUploadRequest = creatorOf("UploadRequest");

  static readonly createEncryptDecryptRequest = creatorOf("EncryptDecryptRequest");
  static readonly createAppRestartRequest = creatorOf("AppRestartRequest");
  static readonly createCheckExternalRequest = creatorOf("CheckExternalRequest");
  static readonly createSendExternalRequest = creatorOf("SendExternalRequest");
  static readonly createSetExternalHandlerRequest = creatorOf("SetExternalHandlerRequest");
  static readonly createApplicationFocusRequest = creatorOf("ApplicationFocusRequest");
  static readonly createDataAccessAPIRequest = creatorOf("DataAccessAPIRequest");

  /** The package of the requests' classes. The explorer has one of its own. */
  protected static readonly __package: string = "com.tarvonel.client.offline.sal.model.nativeservice";

  static get logger(): Logger {
    return KLOR.getLoggingService().getLogger("NATIVE-SERVICE-FACADE-IMPL");
  }

  /** Makes a request, and hands it to the callback if there is one. */
  static createRequest<Name extends keyof ServiceRequests>(className: Name): ServiceRequests[Name];
  static createRequest<Name extends keyof ServiceRequests>(
    className: Name,
    callback: Callback<ServiceRequests[Name]>,
  ): void;
  static createRequest(className: string, callback?: Callback<object>): object | undefined {
    // biome-ignore lint/complexity/noThisInStatic: the explorer's own factory derives from this one
    const request = KLOR.create(`${this.__package}.${className}`, this);
    if (!callback) return request;
    callback.handler?.call(callback.context, request);
  }

  /** Sends a request's command, and passes the answer on to the request. */
  static execute(request: ServiceRequest<never>, command: Command): Outcome<ServiceResponse> {
    const outcome = new Deferred<ServiceResponse>();
    const answer = (response: ServiceResponse | Error) => Facade._executeResponse(request, response, outcome);
    const parameters = { ...command.parameters, async: command.parameters?.async ?? true };
    const handler = (response: ServiceResponse) => answer({ ...response, parameters });

    const client = commandClient["Client"] as typeof AbstractClient | undefined;
    if (!client) {
      // pages without a container expect no event, but code that awaits the answer must not wait for ever
      const message = "Native client interface is not available";
      Facade.logger.error(message);
      outcome.reject(new ServiceRequestError({ data: message }));
    } else if (KLOR.getClient().getApplicationParameter("sal-native-testing")) {
      answer({ test: true });
    } else {
      try {
        client.execute({ ...command, parameters, callback: { handler, context: Facade } });
      } catch (error) {
        Facade.logger.error(error);
        Facade.logger.error(`${error}. Unable to call native async method: ${command.type}`);
        answer(error instanceof Error ? error : new Error(String(error)));
      }
    }
    return outcome.promise();
  }

  static _executeResponse(
    request: ServiceRequest<never> | undefined,
    response: ServiceResponse | Error,
    outcome = new Deferred<ServiceResponse>(),
  ): void {
    if (!request) return;
    let answer = response instanceof Error ? { data: response.message } : response;
    if (hasSucceeded(answer)) answer = request._read(answer);
    if (hasSucceeded(answer)) {
      try {
        outcome.resolve(answer);
      } finally {
        request._executeSuccess(answer); // even if code that awaits the answer has thrown an error
      }
    } else {
      outcome.reject(new ServiceRequestError(answer));
      request._executeError(answer);
    }
  }
}

interface Callback<Request> {
  handler?: (request: Request) => void;
  context?: unknown;
}

interface Creator<Request> {
  (callback: Callback<Request>): void;
  (): Request;
}

/** The members that make requests also work without their class. */
export function creatorOf<Name extends keyof ServiceRequests>(className: Name): Creator<ServiceRequests[Name]> {
  return function (this: Partial<typeof Facade> | undefined, callback: Callback<ServiceRequests[Name]>) {
    return (this?.createRequest ? (this as typeof Facade) : Facade).createRequest(className, callback);
  } as Creator<ServiceRequests[Name]>;
}

/** The client for the device's container is in a module of its own, which builds on this one. */
const commandClient = KLOR.Package("com.tarvonel.client.nativeservice");
KLOR.Package("com.tarvonel.client.offline.sal.model.nativeservice").Class("Facade", Facade);
