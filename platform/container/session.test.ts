/*
 * Drives a session against a scripted org through competing sign-ins, renewals, and sign-outs
 * without a connection. The cases hold back or break answers of the org, then look at the token
 * that the session keeps or at those that reached the revoke service. The session doesn't wait for
 * the revocation of a token that it drops, so the tests poll for these requests.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { Network } from "#container/network";
import { Revocations } from "#container/revocations";
import { Session } from "#container/session";
import { allOff } from "#container/switches";
import { inMemory } from "#container/testing/in-memory";
import { json, ScriptedOrg } from "#container/testing/scripted-org";
import type { Occupied } from "#container/turns";

const TOKEN = "/services/oauth2/token";

let org: ScriptedOrg;
let session: Session;
const switches = allOff();

beforeEach(async () => {
  // Comes before the Revocations are made, because their timer starts with them. Timeouts stay
  // real, since polling needs them.
  vi.useFakeTimers({ toFake: ["setInterval"] });
  org = await ScriptedOrg.start();
  const known = { address: org.address, clientId: "client" };
  const network = new Network(org.address, switches);
  session = new Session(known, network, inMemory(), new Revocations(known, network, inMemory()));
});
afterEach(() => {
  vi.useRealTimers();
  org.stop();
});

/** Comes back from a login page. The org hands over the tokens when the returned function is called. */
async function comeBack(technician: string, refresh_token: string, isAtWork = false) {
  const login = await fetch((await session.findLogin("http://localhost:5000/signed-in"))!, { redirect: "manual" });
  const { searchParams } = new URL(login.headers.get("location")!);
  const id = `${org.address}/id/00D1/${technician}`;
  org.answers.set(new URL(id).pathname, json(200, { user_id: technician, username: `${technician}@demo.example` }));
  const tokens = { access_token: "access-1", refresh_token, instance_url: org.address, id };
  // Resolves once the token request has arrived, when `begin` has taken its turn and waits. The
  // caller thus chooses the order of the answers.
  return new Promise<() => Promise<void>>((resolve) => {
    org.answers.set(TOKEN, (...exchange) => {
      org.answers.delete(TOKEN);
      resolve(() => {
        json(200, tokens)(...exchange);
        // Assigned further down, but read only when the caller lets the org answer.
        return begun;
      });
    });
    const begun = session.begin(searchParams, () => isAtWork);
  });
}

async function signIn(refresh_token = "refresh-1"): Promise<void> {
  await (await comeBack("0051", refresh_token))();
  org.answers.clear();
}

function revoked(): (string | null)[] {
  const requests = org.seen.filter(({ url }) => url.pathname.endsWith("/revoke"));
  return requests.map(({ body }) => new URLSearchParams(body).get("token"));
}

it.each([
  { second: "0051", isAtWork: true, answered: "in turn", works: "refresh-2" },
  { second: "0051", isAtWork: true, answered: "late", works: "refresh-2" },
  { second: "0052", isAtWork: false, answered: "in turn", works: "refresh-2" },
  { second: "0052", isAtWork: false, answered: "late", works: "refresh-2", isTold: "0052" },
  { second: "0052", isAtWork: true, answered: "in turn", works: "refresh-1", isTold: "0051" },
])(
  "after 0051, who is at work: $isAtWork and is answered $answered, $second signs in, and $works counts",
  async ({ second, isAtWork, answered, works, isTold }) => {
    const logins = [await comeBack("0051", "refresh-1", isAtWork), await comeBack(second, "refresh-2", isAtWork)];
    const told: string[] = [];
    // In the fourth row 0052 is answered first and kept with refresh-2. Then 0051 arrives with the
    // older turn, is told of 0052, and refresh-1 is dropped.
    for (const answer of answered === "late" ? logins.reverse() : logins)
      await answer().catch(({ colleague }: Occupied) => told.push(colleague));
    expect(session.current).toMatchObject({ refresh_token: works });
    expect(told).toEqual(isTold ? [`${isTold}@demo.example`] : []);
    await expect.poll(revoked).toEqual([works === "refresh-1" ? "refresh-2" : "refresh-1"]);
  },
);

it("ends each sign-in at the org that it doesn't keep, but none that it works with", async () => {
  const nameless = await comeBack("0051", "refresh-0");
  org.answers.set("/id/00D1/0051", json(200, {}));
  await expect(nameless()).rejects.toThrow("did not say who");
  await signIn();
  // The earlier token equals the one just kept, so `begin` must not revoke it, neither as the old
  // one nor as the new one.
  await signIn(); // an org may give the same token again
  await expect.poll(revoked).toEqual(["refresh-0"]);

  org.accessTokens.clear();
  const asked = new Promise<() => void>((resolve) => {
    org.answers.set(TOKEN, (...exchange) =>
      resolve(() => json(200, { access_token: "access-2", refresh_token: "refresh-2" })(...exchange)),
    );
  });
  const renewal = session.renew("access-1");
  // The renewal has to be waiting at the org before the session ends. Its answer then finds that
  // session gone, so refresh-2 is revoked instead of kept.
  const answer = await asked;
  await session.end();
  answer();
  expect(await renewal).toBe("unknown");
  await expect.poll(revoked).toEqual(["refresh-0", "refresh-1", "refresh-2"]);
});

it("ends at the org once there is a connection again, unless the org has given the same token anew", async () => {
  for (const token of ["refresh-1", "refresh-2"]) {
    await signIn(token);
    switches.noNetwork = true;
    await session.end();
    switches.noNetwork = false;
  }
  // Has to take refresh-2 off the list of tokens to revoke, or the next tick would end the sign-in
  // that is in use.
  await signIn("refresh-2");
  vi.advanceTimersByTime(60_000);
  await expect.poll(revoked).toEqual(["refresh-1"]);
});

it("is renewed soon after the line broke, while the org still works on the first request", async () => {
  await signIn();
  org.accessTokens.clear();
  org.answers.set(TOKEN, (response) => response.destroy());
  // An unknown outcome leaves the session as it was, so access-1 is still its token below. With
  // another one `renew` would report "renewed" without asking the org.
  expect(await session.renew("access-1")).toBe("unknown");
  // Answers once and removes itself, so "renewed" can come only from a further request within the
  // same call.
  org.answers.set(TOKEN, (...exchange) => {
    org.answers.delete(TOKEN);
    const error_description = "token request is already being processed";
    json(400, { error: "invalid_grant", error_description })(...exchange);
  });
  expect(await session.renew("access-1")).toBe("renewed");
});
