/*
 * Routes requests either to a sync event, chosen by the eventName in the body, or to a method,
 * chosen by the path. Both ways build a crm for the caller, await the handler and put its reply
 * into the configured dialects. Unknown names end in a Refusal.
 */
import type { FastifyInstance, FastifyRequest } from "fastify";
import { Refusal } from "#org/refusal";
import { clientInfo, type Reply, type SyncRequest } from "#org/service/envelope";
import { events } from "#org/service/events";
import { noteTimes } from "#org/service/job-log";
import { methods } from "#org/service/methods";
import { crmFor, type State, tokenOf } from "#org/state";
import { inDialects, membersInDialects } from "#org/switches/dialects";

const SERVICE = "/services/apexrest/ZAVAZ/klor";

type Asked = { Params: { method: string }; Body?: string };

/** The product's own REST service: the sync with its events, and the other methods. */
export function answerService(server: FastifyInstance, state: State): void {
  // The hook can also see answers of routes outside this service, hence the look at the path.
  server.addHook("onSend", async ({ url }, _reply, answer) => {
    const isTooLong = typeof answer === "string" && answer.length > state.switches.memory;
    if (isTooLong && url.startsWith(SERVICE)) throw new Refusal(500, "The answer takes too much memory");
  });
  for (const name of ["MetaSyncRequest", "DataSyncRequest"]) {
    server.post<Asked>(`${SERVICE}/MobServiceIntf/${name}`, (request) => answerEvent(request, state));
  }
  // The two fixed sync paths above win over ":method", as Fastify prefers static routes. The
  // service and version in the second path have no influence on the answer.
  for (const place of ["MobServiceIntf/:method", "rest/:service/:method/:version"]) {
    server.post<Asked>(`${SERVICE}/${place}`, async (request) => {
      const { method } = request.params;
      // Looks at own members only, so that a path such as "constructor" doesn't find something
      // inherited.
      const answer = Object.hasOwn(methods, method) && methods[method];
      if (!answer) throw new Refusal(404, `The service has no method ${method}`);
      const crm = crmFor(request, state);
      const reply = await answer({ crm, state, body: bodyOf(request), token: tokenOf(request) });
      return membersInDialects(reply, state.switches.dialects);
    });
  }
}

async function answerEvent(request: FastifyRequest<Asked>, state: State): Promise<Reply> {
  const asked: SyncRequest = bodyOf(request);
  const { eventName = "" } = asked;
  const crm = crmFor(request, state, clientInfo(asked, "clientudid"));
  const answer = Object.hasOwn(events, eventName) && events[eventName];
  if (!answer) throw new Refusal(400, `The sync service has no event ${eventName}`);
  // Requests with the same value share one run, which is how a later page finds what an earlier
  // one left.
  const reply = await answer({ request: asked, crm, run: state.runs.of(asked.value), state });
  // The reply is spread last, so an event can override the success.
  return inDialects(noteTimes(crm, asked, { success: true, ...reply }), state.switches.dialects);
}

function bodyOf<T>({ body }: FastifyRequest<Asked>): T {
  return JSON.parse(body || "{}");
}
