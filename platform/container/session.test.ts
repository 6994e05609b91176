import { afterEach, beforeEach, expect, it } from "vitest";
import { Network } from "#container/network";
import type { SealedFile } from "#container/sealed-file";
import { Session, type SignedIn } from "#container/session";
import { allOff } from "#container/switches";
import { json, ScriptedOrg } from "#container/testing/scripted-org";

const TOKEN = "/services/oauth2/token";

let org: ScriptedOrg;
let session: Session;

beforeEach(async () => {
  org = await ScriptedOrg.start();
  const inMemory = { read: () => undefined, write: () => {}, remove: () => {} } as unknown as SealedFile<SignedIn>;
  session = new Session({ address: org.address, clientId: "client" }, new Network(org.address, allOff()), inMemory);
});
afterEach(() => org.stop());

async function signIn(refresh_token = "refresh-1"): Promise<void> {
  const tokens = { access_token: "access-1", refresh_token, instance_url: org.address, id: org.identity };
  org.answers.set(TOKEN, json(200, tokens));
  const login = await fetch((await session.findLogin("http://localhost:5000/signed-in"))!, { redirect: "manual" });
  await session.begin(new URL(login.headers.get("location")!).searchParams);
  org.answers.delete(TOKEN);
}

function revoked(): (string | null)[] {
  const requests = org.seen.filter(({ url }) => url.pathname.endsWith("/revoke"));
  return requests.map(({ body }) => new URLSearchParams(body).get("token"));
}

it("ends each sign-in at the org that it doesn't keep, but none that it works with", async () => {
  org.answers.set(new URL(org.identity).pathname, json(200, {}));
  await expect(signIn("refresh-0")).rejects.toThrow("did not say who");
  org.answers.clear();
  for (const token of ["refresh-1", "refresh-1", "refresh-2"]) await signIn(token);
  await expect.poll(revoked).toEqual(["refresh-0", "refresh-2"]);
  expect(session.current).toMatchObject({ refresh_token: "refresh-1" });
});

it("is renewed soon after the line broke, while the org still works on the first request", async () => {
  await signIn();
  org.accessTokens.clear();
  org.answers.set(TOKEN, (response) => response.destroy());
  expect(await session.renew("access-1")).toBe("unknown");
  org.answers.set(TOKEN, (...exchange) => {
    org.answers.delete(TOKEN);
    const error_description = "token request is already being processed";
    json(400, { error: "invalid_grant", error_description })(...exchange);
  });
  expect(await session.renew("access-1")).toBe("renewed");
});
