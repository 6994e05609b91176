import type { FastifyInstance } from "fastify";
import type { State } from "#org/state";

/** What a laptop tells of a sync, of its configuration and of itself. */
export interface UsageReport {
  logtype: "error" | "success";
  recordcount: { name: string; count: number }[];
  syncinfo: { key: string; value: string }[];
  userinfo: Record<string, unknown>;
  clientlog: { data: string };
  exception: { data: { errorRecords: object[] } };
  [more: string]: unknown;
}

/** So many are kept; older ones make room. */
const KEPT = 100;

/** Stands in for the tools server of an outside party. */
export function takeUsageReports(server: FastifyInstance, { usageReports }: State): void {
  server.post<{ Body: string }>("/resource/clienterror/", ({ body }) => {
    usageReports.push(JSON.parse(body));
    if (usageReports.length > KEPT) usageReports.shift();
    return {};
  });
}
