import type { FastifyInstance } from "fastify";

/**
 * Lets pages of other origins send requests, which browsers allow only with the org's consent. An org has to know these pages
 * beforehand: here they are the pages to which a login page has led.
 */
export function letPagesAsk(server: FastifyInstance, signedInPages: ReadonlySet<string>): void {
  server.addHook("onRequest", async ({ headers: { origin = "" }, method }, reply) => {
    if (!signedInPages.has(origin)) return;
    reply.headers({
      "Access-Control-Allow-Origin": origin,
      "Access-Control-Allow-Headers": "Authorization, Cache-Control, Pragma, Content-Type, SOAPAction",
      Vary: "Origin",
    });
    if (method === "OPTIONS") return reply.code(204).send();
  });
}
