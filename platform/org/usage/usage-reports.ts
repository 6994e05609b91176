import type { FastifyInstance } from "fastify";
import type { State } from "#org/state";

/** A laptop's report about a sync, its configuration and itself. */
export interface UsageReport {
  logtype: "error" | "success";
  recordcount: { name: string; count: number }[];
  syncinfo: { key: string; value: string }[];
  userinfo: Record<string, unknown>;
  clientlog: { data: string };
  exception: { data: { errorRecords: object[] } };
  [more: string]: unknown;
}

/** How many reports are kept. Older ones are deleted. */
const KEPT = 100;

/** Stands in for an outside server that collects reports. */
export function takeUsageReports(server: FastifyInstance, { usageReports }: State): void {
  server.post<{ Body: string }>("/resource/clienterror/", ({ body }) => {
    usageReports.push(JSON.parse(body));
    if (usageReports.length > KEPT) usageReports.shift();
    return {};
  });
}
