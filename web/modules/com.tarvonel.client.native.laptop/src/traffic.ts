import { KLOR } from "#lib/utils";
import type { Command, ServiceResponse } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";

declare global {
  /** Switches for the developer console: collect the HTTP traffic in `httpRegistry`, and log each SQL text. */
  var collectHttp: boolean;
  var showSQL: boolean;
  var httpRegistry: Record<string, HttpExchange>;
}

interface HttpExchange {
  method: unknown;
  uri: string;
  req: unknown;
  res?: unknown;
}

Object.assign(globalThis, { collectHttp: false, showSQL: false, httpRegistry: {} });

export function noteCommand(id: string, { type, parameters = {} }: Command): void {
  const { query, method, url, data } = parameters;
  if (type === "SQL" && showSQL) console.warn(query);
  if (type !== "HTTP") return;
  if (collectHttp) httpRegistry[id] = { method, uri: String(url), req: data };
  else globalThis.httpRegistry = {};
}

export function noteResponse(id: string, { success, data }: ServiceResponse): void {
  const exchange = httpRegistry[id];
  if (!exchange || !success) return;
  if (exchange.uri.includes("/Soap/")) {
    exchange.req = exchange.res = "SOAP";
  } else {
    exchange.req = KLOR.toObject(exchange.req);
    if (!exchange.uri.endsWith("/describe")) exchange.res = KLOR.toObject(data);
  }
}
