/*
 * Checks how far a form with secrets follows a login server that redirects it. The stubbed `fetch`
 * redirects what reaches the old origin and answers "tokens" elsewhere, while `sent` notes each
 * call. A move that is taken shows as two calls, any other as one call and an empty text.
 */
import { afterEach, expect, it, vi } from "vitest";
import { Network, textOf } from "#container/network";
import { allOff } from "#container/switches";

afterEach(() => void vi.unstubAllGlobals());

it.each([
  ["https://login.example.com", 301, "https://new.example.com", true],
  ["https://login.example.com", 302, "http://new.example.com", false],
  ["https://login.example.com", 307, "http://localhost:4748", false],
  ["http://login.example.com", 308, "https://new.example.com", false], // anybody on the way can have said so
  ["http://127.0.0.1:4748", 302, "http://127.0.0.1:4749", true],
  ["http://127.0.0.1:4748", 302, "http://new.example.com", false],
])("from %s, %i takes a form with secrets to %s: %s", async (old, status, moved, isTaken) => {
  const sent: unknown[] = [];
  vi.stubGlobal("fetch", async (address: URL, { method, body, redirect }: RequestInit) => {
    sent.push([address.origin, method, body, redirect]);
    const headers = { Location: `${moved}/services/oauth2/token` };
    return address.origin === old ? new Response(null, { status, headers }) : new Response("tokens");
  });
  const url = `${old}/services/oauth2/token`;
  const request = { url, method: "POST", body: "refresh_token=5Aep", timeout: 1000 };
  const answer = await new Network(old, allOff()).request(request, async (_, chunks) => textOf(chunks));
  const asked = isTaken ? [old, moved] : [old];
  // With "manual" at each stop `fetch` can't follow by itself, which after a 301 or 302 would turn
  // the POST into a GET without its form.
  expect(sent).toEqual(asked.map((place) => [place, "POST", "refresh_token=5Aep", "manual"]));
  expect(answer).toBe(isTaken ? "tokens" : "");
});
