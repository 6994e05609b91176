import type { FastifyInstance } from "fastify";

const LOOPBACK = /^http:\/\/(127\.0\.0\.1|localhost)(:\d+)?$/;

/** Phones send requests from the page itself, which the web view allows only with the org's consent. */
export function letPagesAsk(server: FastifyInstance): void {
  server.addHook("onRequest", async ({ headers, method }, reply) => {
    if (!headers.origin || !LOOPBACK.test(headers.origin)) return;
    reply.headers({
      "Access-Control-Allow-Origin": headers.origin,
      "Access-Control-Allow-Headers": "Authorization, Cache-Control, Pragma, Content-Type, SOAPAction",
      Vary: "Origin",
    });
    if (method === "OPTIONS") return reply.code(204).send();
  });
}
