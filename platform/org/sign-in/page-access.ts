import type { FastifyInstance } from "fastify";

/** Phones and tablets give their pages a new name at every start. */
const DEVICE = /^http:\/\/[\da-f]{32}\.localhost(:\d+)?$/;

/**
 * Some pages send their requests themselves, which the web view allows only with the org's consent: those of devices, and
 * those to which a login page has led.
 */
export function letPagesAsk(server: FastifyInstance, signedInPages: ReadonlySet<string>): void {
  server.addHook("onRequest", async ({ headers: { origin = "" }, method }, reply) => {
    if (!DEVICE.test(origin) && !signedInPages.has(origin)) return;
    reply.headers({
      "Access-Control-Allow-Origin": origin,
      "Access-Control-Allow-Headers": "Authorization, Cache-Control, Pragma, Content-Type, SOAPAction",
      Vary: "Origin",
    });
    if (method === "OPTIONS") return reply.code(204).send();
  });
}
