/*
 * Answers the OAuth requests of clients by checking them and leaving codes, sessions and tokens to
 * `state.sessions`. The authorize address shows the form and, after a correct login, redirects
 * with a code in the query or with tokens in the fragment. A code is turned into a session at the
 * token address, which also renews access tokens; revoking ends the session. The identity address,
 * which is part of each set of tokens, answers only while the access token is known.
 */
import { createHash } from "node:crypto";
import { setTimeout as wait } from "node:timers/promises";
import type { FastifyInstance } from "fastify";
import { findClient } from "#org/sign-in/clients";
import { loginPage, unknownClientPage } from "#org/sign-in/login-page";
import { crmFor, ORG_ID, type State, tokenOf } from "#org/state";

/**
 * The login page tells people this password in fixed text, so change both together.
 */
const PASSWORD = "demo";
const HTML = "text/html; charset=utf-8";

/**
 * A field that wasn't sent is undefined, so readers need a default.
 */
type Fields = Record<string, string | undefined>;

/** The OAuth services: from the login page to the identity of the person who has signed in. */
export function answerSignIn(server: FastifyInstance, state: State): void {
  const { sessions, records, switches } = state;
  /** The refresh tokens for which new access tokens are being made. */
  const renewing = new Set<string>();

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
      // Has to come before everything that redirects, since the callback is taken from the query.
      // It runs for the posted form too, because the form keeps the query.
      if (!client) return reply.code(400).send(unknownClientPage());
      if (method === "GET") return loginPage();

      const { username = "", password } = fieldsOf(body);
      const [user] = records.of("User").where("Username", username.trim().toLowerCase());
      // An unknown user and a wrong password get the same answer.
      if (!user || password !== PASSWORD) {
        return loginPage({ username, problem: "Please check your username and password." });
      }
      if (client.gets === "code") {
        const challenge = query["code_challenge"] ?? "";
        const code = sessions.remember({ userId: user.Id, clientId: client.id, callback, challenge });
        // 303 makes the browser open the callback with GET instead of posting the password there.
        return reply.redirect(`${callback}?${new URLSearchParams({ code, state: query["state"] ?? "" })}`, 303);
      }
      state.signedInPages.add(new URL(callback).origin);
      // a token that outlives the page must not appear in an address
      const { refresh_token: _, ...tokens } = beginSession(user.Id);
      // Browsers don't send what follows the `#` to a server, so the token stays with the page.
      return reply.redirect(`${callback}#${new URLSearchParams(tokens)}`, 303);
    },
  });

  server.post<{ Body?: string }>("/services/oauth2/token", async ({ body }, reply) => {
    const fields = fieldsOf(body);
    const refuse = (reason: string) => reply.code(400).send({ error: "invalid_grant", error_description: reason });
    if (fields["grant_type"] === "authorization_code") return redeem(fields) ?? refuse("expired authorization code");
    const token = fields["refresh_token"] ?? "";
    // Nothing is awaited between this check and `add`, so two simultaneous requests can't both
    // pass.
    if (renewing.has(token)) return refuse("token request is already being processed");
    renewing.add(token);
    await wait(switches.renewalTime);
    renewing.delete(token);
    // Looked up after the wait, so a session that ended in the meantime is refused.
    const renewed = sessions.renew(token);
    return renewed ? tokensFor(renewed.userId, renewed.accessToken) : refuse("expired access/refresh token");
  });

  server.post<{ Body?: string }>("/services/oauth2/revoke", ({ body }) => {
    // Ending by refresh token removes the session's access tokens too. An unknown token changes
    // nothing and gets the same answer.
    sessions.end(fieldsOf(body)["token"] ?? "");
    return {};
  });

  server.route({
    method: ["GET", "POST"],
    url: "/id/:org/:user",
    handler: (request, reply) => {
      if (!sessions.find(tokenOf(request))) return reply.code(403).type(HTML).send("Bad_OAuth_Token");
      const { user, zone } = crmFor(request, state);
      const { Id, Username, Name, LocaleSidKey } = user;
      return { user_id: Id, username: Username, display_name: Name, timezone: zone, locale: LocaleSidKey };
    },
  });

  function redeem(fields: Fields): object | undefined {
    // This removes the code before anything is compared, so a failed attempt uses it up as well.
    const login = sessions.redeem(fields["code"] ?? "");
    const proof = createHash("sha256")
      .update(fields["code_verifier"] ?? "")
      .digest("base64url");
    // For an unknown code the left side is undefined and never equals the hash, so the other
    // comparisons are not reached.
    const isTheirs =
      login?.challenge === proof && login.clientId === fields["client_id"] && login.callback === fields["redirect_uri"];
    return isTheirs ? beginSession(login.userId) : undefined;
  }

  function beginSession(userId: string) {
    const { accessToken, refreshToken } = sessions.begin(userId);
    return { ...tokensFor(userId, accessToken), refresh_token: refreshToken };
  }

  // Has no refresh token, since a renewal leaves the client with the one it holds; `beginSession`
  // adds it.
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

/**
 * If a name occurs twice, the last value wins: `a=1&a=2` gives "2".
 */
function fieldsOf(form = ""): Fields {
  return Object.fromEntries(new URLSearchParams(form));
}
