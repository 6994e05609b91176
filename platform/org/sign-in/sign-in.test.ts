/*
 * Runs sign-ins against an org that is started anew for each test, mostly over HTTP. The login
 * form is posted to an authorize address, the redirect is read instead of followed, and its code
 * or token is then used as a device or a page would use it. Devices are played by the container's
 * own `Session`, while strangers and renewals send their requests by hand. Only the expiry of
 * codes is tested on `Sessions` directly, because it needs a fake clock.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { Network } from "#container/network";
import { Revocations } from "#container/revocations";
import { Session } from "#container/session";
import { allOff } from "#container/switches";
import { inMemory } from "#container/testing/in-memory";
import { type Org, startOrg } from "#org/org";
import { Sessions } from "#org/sign-in/sessions";
import { signIn } from "#org/testing/visitor";

const CALLBACK = "http://localhost:5000/signed-in";

/**
 * Replaced before each test, so helpers have to read it when they are called and must not keep its
 * address.
 */
let org: Org;
beforeEach(async () => {
  org = await startOrg();
});
afterEach(() => org.stop());

/** Sends the login form and returns the answer, which redirects to the client. */
async function logIn(address: string, password = "demo"): Promise<Response> {
  // The capital and the trailing blank are deliberate: each login here also checks that the org
  // trims and lower-cases usernames.
  const body = new URLSearchParams({ username: "Tech@demo.example ", password });
  // Without "manual", fetch would follow the redirect to the callback and the `location` header
  // would be lost.
  return fetch(address, { method: "POST", body, redirect: "manual" });
}

function authorize(query: Record<string, string>): string {
  return `${org.address}/services/oauth2/authorize?${new URLSearchParams(query)}`;
}

async function renewal(refresh_token: string): Promise<[status: number, answer: unknown]> {
  const body = new URLSearchParams({ grant_type: "refresh_token", refresh_token });
  const answer = await fetch(`${org.address}/services/oauth2/token`, { method: "POST", body });
  return [answer.status, await answer.json()];
}

describe("a device", () => {
  function device(): Session {
    const known = { address: org.address, clientId: "field-service" };
    const network = new Network(org.address, allOff());
    return new Session(known, network, inMemory(), new Revocations(known, network, inMemory()));
  }

  it("signs in with a code, renews its session and signs out", async () => {
    const session = device();
    const login = await logIn((await session.findLogin(CALLBACK))!);
    const callback = new URL(login.headers.get("location")!);
    await session.begin(callback.searchParams, () => false);
    expect(session.current?.technician).toMatchObject({ user_id: "005000000000001AAA", username: "tech@demo.example" });

    // Taken before `end()`, because the checks below need the tokens of a session that is over.
    const { access_token, refresh_token, id } = session.current!;
    expect(await session.renew(access_token)).toBe("unknown"); // the org finds nothing wrong with the token
    await session.end();
    const identity = await fetch(id, { headers: { Authorization: `OAuth ${access_token}` } });
    expect([identity.status, await identity.text()]).toEqual([403, "Bad_OAuth_Token"]);
    expect(await renewal(refresh_token)).toMatchObject([400, { error: "invalid_grant" }]);
  });

  it("gets no second token while the login server still works on the first", async () => {
    const { refreshToken } = await signIn(org);
    // The first request puts the token into `renewing` and waits; the second finds it there and is
    // refused. The expected order relies on the first one arriving first.
    const answers = await Promise.all([renewal(refreshToken), renewal(refreshToken)]);
    expect(answers).toMatchObject([
      [200, { access_token: expect.any(String) }],
      [400, { error: "invalid_grant", error_description: "token request is already being processed" }],
    ]);
    // The refusal did no harm to the session: the token leaves `renewing` after the wait, and the
    // same refresh token works again.
    expect(await renewal(refreshToken)).toMatchObject([200, {}]);
  });

  it("signs in on the older of two login pages too", async () => {
    const session = device();
    // The elements are awaited one after the other, so `first` is the older page and a newer one
    // exists when it is used.
    const [first] = [await session.findLogin(CALLBACK), await session.findLogin(CALLBACK)];
    const login = await logIn(first!);
    await session.begin(new URL(login.headers.get("location")!).searchParams, () => false);
    expect(session.current).toBeDefined();
  });

  it("signs in on a login page that was sent twice, or that somebody came back to", async () => {
    const session = device();
    const page = (await session.findLogin(CALLBACK))!;
    // Each post of the form makes a new code, so the second round doesn't depend on the one that
    // the first has used up.
    for (const visit of ["first", "second"]) {
      const login = await logIn(page);
      await session.begin(new URL(login.headers.get("location")!).searchParams, () => false);
      expect(session.current, visit).toBeDefined();
      await session.end();
    }
  });

  it("loses its code to nobody", async () => {
    const session = device();
    const login = await logIn((await session.findLogin(CALLBACK))!);
    const { searchParams } = new URL(login.headers.get("location")!);
    // Everything but the verifier is right, so the 400 can only come from comparing its hash with
    // the challenge.
    const stranger = { grant_type: "authorization_code", code: searchParams.get("code")!, client_id: "field-service" };
    const answer = await fetch(`${org.address}/services/oauth2/token`, {
      method: "POST",
      body: new URLSearchParams({ ...stranger, redirect_uri: CALLBACK, code_verifier: "guess" }),
    });
    expect(answer.status).toBe(400);
  });
});

it("a code that was lost on its way serves nobody later", () => {
  // Has to come before `remember`, which sets its timer at once; a real timer would not react to
  // the advanced clock.
  vi.useFakeTimers();
  const sessions = new Sessions();
  const login = { userId: "005", clientId: "field-service", callback: CALLBACK, challenge: "" };
  const [fresh, old] = [sessions.remember(login), sessions.remember(login)];
  expect(sessions.redeem(fresh)).toEqual(login);
  // Ten minutes are well beyond the 60 seconds that a code lives, so the timer has removed the old
  // one.
  vi.advanceTimersByTime(10 * 60_000);
  vi.useRealTimers();
  expect(sessions.redeem(old)).toBeUndefined();
});

it("a page in a browser gets a token for its own time only", async () => {
  const page = "http://127.0.0.1:5000/index.html?config=config.json";
  const id = "Wq4ZrT8pLx2NcV6bHm1JdK9sFg3YeU7aQo5RiE0tXw_PyB8nMz4LcG2vSh6DkA9jF1uO3qT7rI5eW0mN8bZx4";
  const answer = await logIn(authorize({ response_type: "token", client_id: id, redirect_uri: page }));
  const [address, tokens = ""] = answer.headers.get("location")!.split("#");
  expect(address).toBe(page);
  expect([...new URLSearchParams(tokens).keys()]).not.toContain("refresh_token");

  // Imitates the question that a browser asks before a request to another origin. The port belongs
  // to an origin, so 5001 is refused although the client's callbacks match with any port.
  const mayAsk = async (Origin: string) =>
    (await fetch(org.address, { method: "OPTIONS", headers: { Origin } })).headers.has("Access-Control-Allow-Origin");
  expect(await mayAsk("http://127.0.0.1:5000")).toBe(true);
  expect(await mayAsk("http://127.0.0.1:5001")).toBe(false);
});

it("a wrong password or an unknown program leads nowhere", async () => {
  const device = { response_type: "code", client_id: "field-service", redirect_uri: CALLBACK };
  // A wrong password brings the form back, so there is no redirect to read.
  expect((await logIn(authorize(device), "guess")).headers.get("location")).toBeNull();
  // Each entry spoils a single field of a valid request, so each check has to refuse on its own.
  // The second host merely begins with "localhost": the pattern for loopback doesn't match it, and
  // it is compared unchanged.
  const strangers = [
    { client_id: "other" },
    { redirect_uri: "http://localhost.evil.example/signed-in" },
    { response_type: "token" },
  ];
  for (const stranger of strangers) expect((await logIn(authorize({ ...device, ...stranger }))).status).toBe(400);
});
