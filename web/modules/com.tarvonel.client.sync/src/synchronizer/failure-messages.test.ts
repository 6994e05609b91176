/*
 * Checks what a technician reads after a failed run, from the server's answer to the finished
 * sentence. Each answer goes through judgeReply or judgeFailure, and messagesOf then sorts the
 * texts of the resulting failure into messages and details. No failure is written by hand, so a
 * change on either side that breaks the wording shows up here.
 */
import { expect, it } from "vitest";
import "#lib/framework";
import type { RequestState, ServerReply } from "../api.ts";
import { judgeFailure, judgeReply } from "../sync-step/reply.ts";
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
  // The event name turns up in the third case, whose refusal brings no text of its own.
  const request = { uri: "/service", protocol: "APEXREST", data: { eventName: "TX_FETCH" } } as const;
  // The outer success says that the request got through, the inner one that the server refused.
  const failure = judgeReply(request, { success: true, data: { success: false, ...refusal } }, "Step") as RequestState;
  expect(messagesOf({ allFailures: [failure] }).errorMessages).toEqual(expected);
});

it("tells a technician in a hotel to log in, and keeps what is wrong with the answer for the details", () => {
  const page = { success: true, data: "<html>Welcome to our guests</html>" };
  const failure = judgeReply({ protocol: "APEXREST" }, page, "SyncInitServer") as RequestState;
  // This ending matches TECHNICAL in messagesOf, which therefore files the text under details; the
  // advice to log in comes from the failure.
  const reason = "SyncInitServer Response data structure: invalid";
  expect(messagesOf({ errorMessage: reason, allFailures: [failure] })).toEqual({
    errorMessages: [expect.stringContaining("log in")],
    errorDetails: [reason],
  });
});

const refusal = (errorCode: string, message: string) => JSON.stringify([{ errorCode, message }]);

// Three cases share the status 403 and differ in their error code, so the status alone can't
// choose the advice.
it.each([
  [
    "whose password has expired",
    403,
    refusal("INVALID_OPERATION_WITH_EXPIRED_PASSWORD", "You must call SetPassword"),
    "sign out and in",
  ],
  [
    "whom the office lets in only by day",
    403,
    refusal("INVALID_SESSION_ID", "Session expired or invalid"),
    "stay signed in",
  ],
  ["who syncs during maintenance", 503, "<!doctype html><title>Maintenance</title>", "try again later"],
  [
    "who syncs at the same time as many others",
    403,
    refusal("REQUEST_LIMIT_EXCEEDED", "ConcurrentRequests (Concurrent API Requests) Limit exceeded."),
    "try again later",
  ],
])("tells a technician %s what to do", (_, StatusCode, ResponseBody, expected) => {
  // The body is already text, so a refusal's JSON is encoded a second time here.
  const data = JSON.stringify({ StatusCode, ResponseBody });
  for (const protocol of ["APEXREST", "SOAP"] as const) {
    const failure = judgeFailure({ protocol, uri: "/service" }, { success: false, data }) as unknown as RequestState;
    expect(messagesOf({ allFailures: [failure] }).errorMessages).toEqual([expect.stringContaining(expected)]);
  }
});
