import type { FastifyInstance } from "fastify";
import { Refusal } from "#org/refusal";

/** The versions of its API that the org offers: it has retired older ones, which some clients still ask for first. */
export const VERSIONS = Array.from({ length: 30 }, (_, index) => 31 + index);

const [OLDEST] = VERSIONS as [number];

/** Refuses requests to any other version before anything reads them. */
export function refuseOtherVersions(server: FastifyInstance): void {
  server.addHook("onRequest", async ({ url }) => {
    const [, version] = /^\/services\/data\/([^/?]+)/.exec(url) ?? [];
    if (!version || VERSIONS.some((offered) => version === `v${offered}.0`)) return;
    if (Number(/^v([\d.]+)$/.exec(version)?.[1]) < OLDEST) {
      throw new Refusal(410, "This version has been retired", "UNSUPPORTED_API_VERSION");
    }
    throw new Refusal(404, "The requested resource does not exist", "NOT_FOUND");
  });
}
