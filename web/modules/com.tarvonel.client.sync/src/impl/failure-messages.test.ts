/*
 * Passes refusals through judgeReply and then messagesOf, to check the two together: what the
 * first makes of a reply has to be something the second can put into words.
 */
import { expect, it } from "vitest";
import "#lib/framework";
import type { RequestState, ServerReply } from "../api.ts";
import { judgeReply } from "../syncevent/reply.ts";
import { messagesOf } from "./failure-messages.ts";

it.each<[string, Partial<ServerReply>, string[]]>([
  [
    "its errors",
    { errors: [{ errorMsg: "Locked" }, { errorMsg: "Closed" }], message: "2 errors" },
    ["Locked", "Closed"],
  ],
  [
    "its message without errors",
    { message: "You are not among the technicians" },
    ["You are not among the technicians"],
  ],
  ["what failed when it says nothing", { errors: [] }, ["Unexpected Error: :TX_FETCH"]],
])("tells of a refusal %s", (_, refusal, expected) => {
  const request = { uri: "/service", protocol: "APEXREST", data: { eventName: "TX_FETCH" } } as const;
  // The outer success is true because the request itself got through; the refusal is in the inner
  // data. In the first case, "2 errors" must not appear beside the single errors.
  const failure = judgeReply(request, { success: true, data: { success: false, ...refusal } }, "Step") as RequestState;
  expect(messagesOf({ allFailures: [failure] }).errorMessages).toEqual(expected);
});
