import { KLOR, type Outcome } from "#lib/utils";
import type { Command } from "./abstract-client.ts";
import { ServiceRequest } from "./service-request.ts";
import { readJsonWithLineBreaks, type ServiceResponse } from "./service-response.ts";

const JSON_TYPE = "application/json";
/** If the server fails in the middle of an answer, it adds this text. */
const BROKEN_OFF = '[{"message":"An unexpected error occurred.","errorCode":"UNKNOWN_EXCEPTION"}]';

export interface HttpCall {
  /** A path on the org's server, or a full address. `url` means the same. */
  uri?: string;
  url?: string;
  /** "GET" if missing. */
  method?: string;
  /** Without a "Content-Type", the data are sent and received as JSON. */
  headers?: Record<string, string> | null;
  data?: unknown;
  isNonSalesforceUrl?: boolean;
}

export interface HttpAnswer<Body = unknown> {
  data: Body;
  status: number;
  headers: Record<string, string>;
}

/** Asks a server through the container, which adds the technician's session for the org's addresses. */
export class HTTPRequest extends ServiceRequest<HttpCall, HttpAnswer> {
  override execute<Body = unknown>(call: HttpCall): Outcome<ServiceResponse & HttpAnswer<Body>> {
    return super.execute(call) as Outcome<ServiceResponse & HttpAnswer<Body>>;
  }

  override _commandFor({ uri, url, method, headers, data, isNonSalesforceUrl }: HttpCall): Command {
    const allHeaders = withContentType(headers ?? {});
    const isJson = allHeaders["Content-Type"] === JSON_TYPE;
    return {
      type: "HTTP",
      parameters: {
        url: uri || url,
        method: method || "GET",
        headers: allHeaders,
        data: isJson ? KLOR.toJSON(data) : data,
        isNonSalesforceUrl,
      },
    };
  }

  override _read(response: ServiceResponse): ServiceResponse {
    const { data, parameters } = response;
    const headers = parameters?.["headers"] as Record<string, string> | undefined;
    if (headers?.["Content-Type"] !== JSON_TYPE || typeof data !== "string") return response;
    if (data.endsWith(BROKEN_OFF)) return { ...response, success: false, data: BROKEN_OFF };
    return { ...response, data: readJsonWithLineBreaks(data) };
  }
}

/** Servers refuse a request with two content types, and the names of headers mean the same in any letter case. */
function withContentType(headers: Record<string, string>): Record<string, string> {
  const isType = ([name]: [string, string]) => name.toLowerCase() === "content-type";
  const all = Object.entries(headers);
  const others = Object.fromEntries(all.filter((header) => !isType(header)));
  return { ...others, "Content-Type": all.find(isType)?.[1] || JSON_TYPE };
}

KLOR.Package("com.tarvonel.client.offline.sal.model.nativeservice").Class("HTTPRequest", HTTPRequest);
