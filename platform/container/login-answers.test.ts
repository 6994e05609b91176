/*
 * Replays scripted answers of the login server to LoginQuestions and checks both the final verdict
 * and the number of requests behind it. Fake timers skip the pauses between attempts, so a test
 * starts the question, runs the timers to their end and only then awaits the answer.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { type LoginAnswer, LoginQuestions, readLoginAnswer } from "#container/login-answers";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

type Said = [status: number, text: string];
const refusal = (error_description: string): Said => [
  400,
  JSON.stringify({ error: "invalid_grant", error_description }),
];

const REFUSED = refusal("expired access/refresh token");
const BUSY = refusal("token request is already being processed");
const CLOSED = refusal("ip restricted or invalid login hours");
const CROWDED: Said = [400, '{"error":"rate_limit_exceeded"}'];
const TROUBLE: Said = [503, '{"error":"temporarily_unavailable"}'];
const CAFE: Said = [200, "<html>Welcome to our café"];
const GRANTED: Said = [200, '{"access_token":"access-2"}'];

// In the second row, the busy answers clear the remembered refusal, so two more refusals in a row
// are needed: five requests in all.
it.each<{ said: Said[]; means: unknown }>([
  { said: [REFUSED, REFUSED], means: "refused" },
  { said: [REFUSED, BUSY, BUSY, REFUSED, REFUSED], means: "refused" },
  { said: [BUSY, GRANTED], means: { access_token: "access-2" } },
  { said: [REFUSED, GRANTED], means: { access_token: "access-2" } },
  { said: [REFUSED, CAFE], means: "no answer" },
  { said: [BUSY, BUSY, BUSY], means: "busy" },
  { said: [CLOSED], means: "not now" },
  { said: [CROWDED], means: "not now" },
  { said: [TROUBLE], means: "no answer" },
])("$said means $means", async ({ said, means }) => {
  // A copy, so that the table's row stays whole. Answers left over mean that asking stopped too
  // early; one request too many finds nothing to shift and fails.
  const left = [...said];
  const answer = new LoginQuestions().ask("5Aep", async () => readLoginAnswer(...left.shift()!));
  await vi.runAllTimersAsync();
  expect(await answer).toEqual(means);
  expect(left).toEqual([]);
});

it("doubts a refusal once for each sign-in, waits for a busy server once, and not again with every request", async () => {
  const questions = new LoginQuestions();
  let asked = 0;
  const renew = async (refreshToken: string, said: LoginAnswer) => {
    asked = 0;
    const answer = questions.ask(refreshToken, async () => {
      asked++;
      return said;
    });
    await vi.runAllTimersAsync();
    return [await answer, asked];
  };
  expect(await renew("5Aep1", "refused")).toEqual(["refused", 2]);
  // The token is still remembered as refused, so a single further refusal settles it.
  expect(await renew("5Aep1", "refused")).toEqual(["refused", 1]);
  expect(await renew("5Aep2", "refused")).toEqual(["refused", 2]);
  expect(await renew("5Aep2", "busy")).toEqual(["busy", 3]);
  // The count stands at 3 and rises to 4, so nothing is waited for. Only an answer other than
  // "busy" sets it back to zero.
  expect(await renew("5Aep2", "busy")).toEqual(["busy", 1]);
  await renew("5Aep2", { access_token: "access-2" });
  expect(await renew("5Aep2", "busy")).toEqual(["busy", 3]);
});
