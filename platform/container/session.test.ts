import { afterEach, beforeEach, expect, it } from "vitest";
import { Network } from "#container/network";
import type { SealedFile } from "#container/sealed-file";
import { Session, type SignedIn } from "#container/session";
import { allOff } from "#container/switches";
import { json, ScriptedOrg } from "#container/testing/scripted-org";
import type { Occupied } from "#container/turns";

const TOKEN = "/services/oauth2/token";

let org: ScriptedOrg;
let session: Session;

beforeEach(async () => {
  org = await ScriptedOrg.start();
  const inMemory = { read: () => undefined, write: () => {}, remove: () => {} } as unknown as SealedFile<SignedIn>;
  session = new Session({ address: org.address, clientId: "client" }, new Network(org.address, allOff()), inMemory);
});
afterEach(() => org.stop());

/** Comes back from a login page. The org hands over the tokens when the returned function is called. */
async function comeBack(technician: string, refresh_token: string, isAtWork = false) {
  const login = await fetch((await session.findLogin("http://localhost:5000/signed-in"))!, { redirect: "manual" });
  const { searchParams } = new URL(login.headers.get("location")!);
  const id = `${org.address}/id/00D1/${technician}`;
  org.answers.set(new URL(id).pathname, json(200, { user_id: technician, username: `${technician}@demo.example` }));
  const tokens = { access_token: "access-1", refresh_token, instance_url: org.address, id };
  return new Promise<() => Promise<void>>((resolve) => {
    org.answers.set(TOKEN, (...exchange) => {
      org.answers.delete(TOKEN);
      resolve(() => {
        json(200, tokens)(...exchange);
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
  await signIn(); // an org may give the same token again
  await expect.poll(revoked).toEqual(["refresh-0"]);

  org.accessTokens.clear();
  const asked = new Promise<() => void>((resolve) => {
    org.answers.set(TOKEN, (...exchange) =>
      resolve(() => json(200, { access_token: "access-2", refresh_token: "refresh-2" })(...exchange)),
    );
  });
  const renewal = session.renew("access-1");
  const answer = await asked;
  await session.end();
  answer();
  expect(await renewal).toBe("unknown");
  await expect.poll(revoked).toEqual(["refresh-0", "refresh-1", "refresh-2"]);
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
