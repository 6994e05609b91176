/*
 * Checks which answers of the org settle a revocation and which leave it for the next start. Three
 * Revocations share one store, as runs share a disk file: the first meets the scripted answer, the
 * second belongs to another org, and the third tells its org whatever is left. A second request
 * therefore shows that the first answer didn't count.
 */
import { afterEach, beforeEach, expect, it } from "vitest";
import { Network } from "#container/network";
import { type Revocable, Revocations } from "#container/revocations";
import { allOff } from "#container/switches";
import { inMemory } from "#container/testing/in-memory";
import { json, ScriptedOrg } from "#container/testing/scripted-org";

let org: ScriptedOrg;

beforeEach(async () => {
  org = await ScriptedOrg.start();
});
afterEach(() => org.stop());

it.each<{ answer: string; says: Parameters<ScriptedOrg["answers"]["set"]>[1]; isOver: boolean }>([
  { answer: "silence", says: (response) => response.destroy(), isOver: false },
  { answer: "the log-in page of a foreign network", says: (response) => response.end("<html>Café"), isOver: false },
  { answer: "trouble", says: json(503, { error: "temporarily_unavailable" }), isOver: false },
  { answer: "nothing but a good status", says: (response) => response.end(), isOver: true },
  { answer: "that there is no such token", says: json(400, { error: "invalid_token" }), isOver: true },
])("tells the org of a sign-in that is over until it has heard; $answer counts: $isOver", async ({ says, isOver }) => {
  const store = inMemory<Revocable>();
  const startedWith = (address: string) =>
    new Revocations({ address, clientId: "client" }, new Network(address, allOff()), store);
  org.answers.set("/services/oauth2/revoke", says);
  const first = startedWith(org.address);
  await first.revoke("refresh-1");
  first.stop();
  org.answers.clear();
  org.seen.length = 0;

  const other = await ScriptedOrg.start();
  startedWith(other.address).stop(); // the token is none of this org's business
  startedWith(org.address).stop();
  // Empty from the start where the first answer was enough. Otherwise it empties only after the
  // org has taken the token back, so the request is in `seen` by then.
  await expect.poll(() => store.read()).toEqual({});
  expect(org.seen.map(({ body }) => body)).toEqual(isOver ? [] : ["token=refresh-1"]);
  expect(other.seen).toEqual([]);
  other.stop();
});
