/*
 * Checks that `reasonIn` gives a readable sentence for each of these shapes of failure, down to
 * none at all.
 */
import { expect, it } from "vitest";
import "#lib/core";
import { reasonIn } from "./download-failure.ts";

/**
 * Stringified twice below, so `reasonIn` has to parse the answer and then its `ResponseBody`,
 * whose first entry holds the message.
 */
const refusal = [{ errorCode: "UNKNOWN_EXCEPTION", message: "The org is being maintained." }];

it.for([
  ["This item is missing", "This item is missing"],
  [{ isSuccess: false, error: "No answer" }, "No connection. Try again later."],
  [JSON.stringify({ StatusCode: 503, ResponseBody: JSON.stringify(refusal) }), "The org is being maintained."],
  [JSON.stringify({ StatusCode: 502, ResponseBody: "<html>Bad gateway</html>" }), "Unknown error. "],
  [{ isSuccess: false, error: {} }, "Unknown error. "],
  [undefined, "Unknown error. "],
])("tells the technician why a record can't be fetched: %j", ([failure, sentence]) => {
  expect(reasonIn(failure)).toBe(sentence);
});
