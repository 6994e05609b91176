import { isTrue, KLOR } from "#lib/utils";
import type { ServiceResponse } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";

/** An answer of the container, or one page of it. */
export interface Reply {
  RequestId: string;
  Type: string;
  MethodName: string;
  Status?: boolean | string;
  Result?: string;
  /** The answer to an HTTP request, in place of `Result`, from a container that passes on objects. */
  Answer?: HttpResult;
  /** The same for the records of a SELECT. */
  Records?: object[];
  CurrentPage: number;
  TotalPages: number;
  Permission?: string;
}

/** Unpacks a whole reply. The form of its `Result` depends on its type and method. */
export function responseOf(reply: Reply): ServiceResponse {
  return { success: reply.Status, ...FORMS[reply.Type]?.(reply) };
}

type Unpack = (reply: Reply) => ServiceResponse;

const text: Unpack = ({ Result }) => ({ data: Result });
const fileLocation: Unpack = ({ Result }) => ({ fileLocation: Result || [] });
const permission: Unpack = ({ Result, Permission }) => ({ data: Result, permission: Permission });

const FORMS: Record<string, Unpack> = {
  SQL: ({ Result, Records }) => ({ data: Records ?? (Result || []) }),
  HTTP: http,
  MISC: miscellaneous,
  FILEIO: file,
  GENERATEREPORT: fileLocation,
  SIGNATURECAPTURE: fileLocation,
  DATAACCESSAPI: permission,
  EXTERNALAPP: permission,
  SETMESSAGEHANDLER: permission,
  LOCATION_TRACKING: permission,
  SIGNATUREDEVICECHECK: text,
  CHECKCONNECTIVITY: text,
  DEVICEINFO: text,
  ENCRYPT_OR_DECRYPT: text,
  APP_RESTART: text,
  SYSTEM_UTILITY: text,
};

export interface HttpResult {
  ResponseHeaders?: unknown;
  ResponseBody?: string;
  StatusCode?: number;
}

function http({ MethodName, Status, Result, Answer }: Reply): ServiceResponse {
  if (MethodName === "DOWNLOAD" || Status === false) {
    return { headers: {}, data: MethodName === "UPLOAD" ? KLOR.toObject(Result) : Result };
  }
  const { ResponseHeaders, ResponseBody, StatusCode } = Answer ?? KLOR.toObject<HttpResult | undefined>(Result) ?? {};
  const headers = KLOR.toObject(ResponseHeaders);
  return {
    headers: Array.isArray(headers) ? Object.fromEntries(headers.map(({ Header, Value }) => [Header, Value])) : {},
    data: MethodName === "UPLOAD" ? KLOR.toObject(ResponseBody) : ResponseBody,
    status: StatusCode,
  };
}

const PLAIN_TEXTS = ["GENERATEAPIKEY", "SIGNATUREDEVICECHECK", "BROWSER"];

/** Most of these results are lists of one element. The reason for a failure may be plain text. */
function miscellaneous({ MethodName, Result }: Reply): ServiceResponse {
  if (PLAIN_TEXTS.includes(MethodName)) return { data: Result };
  const result = KLOR.toObject(Result);
  const data = Array.isArray(result) ? result[0] : result;
  return { data: MethodName === "DEVICEINFO" ? withTruthValue(data, "barcode-enabled") : data };
}

/** Some devices write this boolean as text. */
function withTruthValue(device: unknown, name: string): unknown {
  const value = (device as Record<string, unknown> | undefined)?.[name];
  return value && typeof value === "string" ? { ...(device as object), [name]: isTrue(value) } : device;
}

function file({ MethodName, Result }: Reply): ServiceResponse {
  if (MethodName === "BROWSEANDCOPYFILE") return { data: KLOR.toObject(Result) };
  if (MethodName === "FILEINFO") return { data: KLOR.toObject(withSlashes(Result)) };
  return { data: Result };
}

/** Some devices write backslashes into a path without escaping them, which JSON does not allow. */
function withSlashes(result?: string): string | undefined {
  return result?.replace(/\\\\?(?!")/g, "/");
}
