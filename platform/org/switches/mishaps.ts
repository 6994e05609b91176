import { setTimeout as wait } from "node:timers/promises";
import type { FastifyInstance, FastifyReply, FastifyRequest } from "fastify";
import type { Switches } from "#org/switches/switches";

/** Something that goes wrong between a client and the org: `{ kind: "busy", on: "TX_FETCH", times: 3 }`. */
export interface Mishap {
  kind: keyof typeof kinds;
  /** Happens only to requests whose address or body contains this. */
  on?: string | RegExp;
  /** How often it happens; if missing, until the mishap is removed. */
  times?: number;
}

type Effect = (request: FastifyRequest, reply: FastifyReply) => void;

const kinds = {
  busy: refuse(503, "SERVER_UNAVAILABLE", "Service temporarily unavailable"),
  /** Every service answers with a web page. */
  maintenance: (_, reply) =>
    reply.code(503).type("text/html").send("<!doctype html><title>Maintenance</title><p>We will be back shortly."),
  broken: refuse(500, "UNKNOWN_EXCEPTION", "An unexpected error occurred."),
  /** Code that a consultant has written for the org fails on a record. */
  "trigger fails": refuse(500, "APEX_ERROR", "A trigger has failed"),
  /** The same, but the service catches the error and reports it itself. */
  "service fails": (_, reply) => reply.send({ success: false, errors: [{ errorMsg: "A trigger has failed" }] }),
  expired: refuse(401, "INVALID_SESSION_ID", "Session expired or invalid"),
  forbidden: refuse(403, "INSUFFICIENT_ACCESS", "You may not see this"),
  "feeds off": refuse(403, "FUNCTIONALITY_NOT_ENABLED", "Feeds are not enabled"),
  "too many requests": refuse(403, "REQUEST_LIMIT_EXCEEDED", "The org has answered too many requests today"),
  /** Too many people have asked for something long in the same moment. */
  "too many at once": refuse(403, "REQUEST_LIMIT_EXCEEDED", "Concurrent API Requests Limit exceeded"),
  "password expired": refuse(
    403,
    "INVALID_OPERATION_WITH_EXPIRED_PASSWORD",
    "You must call SetPassword before anything else",
  ),
  "record in use": refuse(400, "UNABLE_TO_LOCK_ROW", "Somebody else is saving the record"),
  /** A hotel's network answers every request with its own login page. */
  "foreign network": (_, reply) =>
    reply.type("text/html").send("<!doctype html><title>Hotel</title><p>Please log in to use the network."),
  /** A network's gateway does the same for requests that want data. */
  "foreign gateway": (_, reply) => reply.send({ error: "login required", url: "http://login.hotel.example" }),
  /** The org reports success, but the answer is empty. */
  "nothing to say": ({ url }, reply) =>
    reply.send(url.endsWith("SyncRequest") ? { success: null, message: null, valueMap: null } : {}),
  /** The connection breaks before the org has done anything. */
  cut: ({ raw }, reply) => {
    reply.hijack();
    raw.socket.destroy();
  },
  /** The org carries out the request, and then the connection breaks. */
  "answer lost": undefined,
} satisfies Record<string, Effect | undefined>;

/** Causes the mishaps for the requests that they are meant for. The org's own pages are never affected. */
export function letThingsGoWrong(server: FastifyInstance, switches: Switches): void {
  const lost = new WeakSet<FastifyRequest>();

  server.addHook("preHandler", async (request, reply) => {
    if (!/^\/(services|id|resource)\//.test(request.url)) return;
    if (switches.delay) await wait(switches.delay);
    const text = textOf(request);
    const mishap = switches.mishaps.find(({ on = "" }) => (on instanceof RegExp ? on.test(text) : text.includes(on)));
    if (!mishap) return;
    if (mishap.times !== undefined && --mishap.times <= 0) switches.mishaps.splice(switches.mishaps.indexOf(mishap), 1);
    const effect: Effect | undefined = kinds[mishap.kind];
    if (effect) {
      effect(request, reply);
      return reply;
    }
    lost.add(request);
  });
  server.addHook("onSend", async (request) => {
    if (lost.has(request)) request.raw.socket.destroy();
  });
}

function refuse(status: number, errorCode: string, message: string): Effect {
  return (_, reply) => reply.code(status).send([{ errorCode, message }]);
}

/** The text in which a mishap looks for its requests. Reports mention other requests, so for them only the address counts. */
function textOf({ url, query, body }: FastifyRequest): string {
  if (url.startsWith("/resource/")) return url;
  return [url, ...Object.values(query as object), body].join("\n");
}
