import type { FastifyInstance } from "fastify";
import type { Sessions } from "#org/sign-in/sessions";
import { signedIn } from "#org/sign-in/sign-in";

/** The product's own REST service. */
export function answerService(server: FastifyInstance, sessions: Sessions): void {
  server.post("/services/apexrest/ZAVAZ/klor/MobServiceIntf/getKLORVersion", (request) => {
    signedIn(request, sessions);
    return [{ value: "14.20000" }];
  });
  server.post("/services/apexrest/ZAVAZ/klor/MobServiceIntf/MetaSyncRequest", (request) => {
    signedIn(request, sessions);
    return { values: ["a2P000000000090EAA"] };
  });
  server.get("/services/data/:version/sobjects/user/:id", (request) => signedIn(request, sessions));
}
