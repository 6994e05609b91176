import type { FastifyInstance } from "fastify";
import { crmFor, type State } from "#org/state";

/** The product's own REST service. */
export function answerService(server: FastifyInstance, state: State): void {
  server.post("/services/apexrest/ZAVAZ/klor/MobServiceIntf/getKLORVersion", (request) => {
    crmFor(request, state);
    return [{ value: "14.20000" }];
  });
  server.post("/services/apexrest/ZAVAZ/klor/MobServiceIntf/MetaSyncRequest", (request) => {
    crmFor(request, state);
    return { values: ["a2P000000000090EAA"] };
  });
}
