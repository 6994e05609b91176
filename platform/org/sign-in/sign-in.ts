import { createHash } from "node:crypto";
import type { FastifyInstance } from "fastify";
import { findClient } from "#org/sign-in/clients";
import { loginPage, unknownClientPage } from "#org/sign-in/login-page";
import { crmFor, ORG_ID, type State } from "#org/state";

const PASSWORD = "demo";
const HTML = "text/html; charset=utf-8";

type Fields = Record<string, string | undefined>;

/** The OAuth services: from the login page to the identity of the person who has signed in. */
export function answerSignIn(server: FastifyInstance, state: State): void {
  const { sessions, records } = state;

  server.addHook("onRequest", async (_, reply) => {
    reply.headers({
      "Cache-Control": "no-store",
      "X-Content-Type-Options": "nosniff",
      "Referrer-Policy": "same-origin", // with "no-referrer", browsers would send the form without its origin
    });
  });

  server.route<{ Querystring: Fields; Body?: string }>({
    method: ["GET", "POST"],
    url: "/services/oauth2/authorize",
    handler: ({ query, body, method }, reply) => {
      reply.type(HTML).header("X-Frame-Options", "DENY");
      const { client_id = "", redirect_uri: callback = "", response_type = "" } = query;
      const client = findClient(client_id, callback, response_type);
      if (!client) return reply.code(400).send(unknownClientPage());
      if (method === "GET") return loginPage();

      const { username = "", password } = fieldsOf(body);
      const [user] = records.of("User").where("Username", username.trim().toLowerCase());
      if (!user || password !== PASSWORD) {
        return loginPage({ username, problem: "Please check your username and password." });
      }
      if (client.gets === "code") {
        const challenge = query["code_challenge"] ?? "";
        const code = sessions.remember({ userId: user.Id, clientId: client.id, callback, challenge });
        return reply.redirect(`${callback}?${new URLSearchParams({ code, state: query["state"] ?? "" })}`, 303);
      }
      state.signedInPages.add(new URL(callback).origin);
      // a token that outlives the page must not appear in an address
      const { refresh_token: _, ...tokens } = beginSession(user.Id);
      return reply.redirect(`${callback}#${new URLSearchParams(tokens)}`, 303);
    },
  });

  server.post<{ Body?: string }>("/services/oauth2/token", ({ body }, reply) => {
    const answer = grant(fieldsOf(body));
    return answer ?? reply.code(400).send({ error: "invalid_grant", error_description: "expired or unknown" });
  });

  server.post<{ Body?: string }>("/services/oauth2/revoke", ({ body }) => {
    sessions.end(fieldsOf(body)["token"] ?? "");
    return {};
  });

  server.route({
    method: ["GET", "POST"],
    url: "/id/:org/:user",
    handler: (request) => {
      const { user, zone } = crmFor(request, state);
      const { Id, Username, Name, LocaleSidKey } = user;
      return { user_id: Id, username: Username, display_name: Name, timezone: zone, locale: LocaleSidKey };
    },
  });

  function grant(fields: Fields): object | undefined {
    if (fields["grant_type"] === "authorization_code") {
      const login = sessions.redeem(fields["code"] ?? "");
      const proof = createHash("sha256")
        .update(fields["code_verifier"] ?? "")
        .digest("base64url");
      const isTheirs =
        login?.challenge === proof &&
        login.clientId === fields["client_id"] &&
        login.callback === fields["redirect_uri"];
      return isTheirs ? beginSession(login.userId) : undefined;
    }
    const renewed = sessions.renew(fields["refresh_token"] ?? "");
    return renewed && tokensFor(renewed.userId, renewed.accessToken);
  }

  function beginSession(userId: string) {
    const { accessToken, refreshToken } = sessions.begin(userId);
    return { ...tokensFor(userId, accessToken), refresh_token: refreshToken };
  }

  function tokensFor(userId: string, accessToken: string) {
    const address = server.listeningOrigin;
    return {
      access_token: accessToken,
      instance_url: address,
      id: `${address}/id/${ORG_ID}/${userId}`,
      scope: "api refresh_token",
      issued_at: String(Date.now()),
      token_type: "Bearer",
    };
  }
}

function fieldsOf(form = ""): Fields {
  return Object.fromEntries(new URLSearchParams(form));
}
