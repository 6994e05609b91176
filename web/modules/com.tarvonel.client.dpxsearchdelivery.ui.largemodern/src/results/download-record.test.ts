/*
 * Checks that reasonOf finds the text for the technician however deep it is wrapped: in objects,
 * in JSON text or in an Error. A StatusCode of 0, as a number or as text, means no connection, and
 * no fault at all gives the general text.
 */
import { expect, it } from "vitest";
import { reasonOf } from "./download-record.ts";

const OFFLINE = "System is not connected to the internet";

it.each([
  [{ error: { error: '{"StatusCode": 0}' } }, OFFLINE],
  [{ error: { StatusCode: "0", ResponseBody: "" } }, OFFLINE],
  [{ error: { StatusCode: 500, ResponseBody: "The server is busy" } }, "The server is busy"],
  [{ error: { error: '{"StatusCode":403,"ResponseBody":"[{\\"message\\":\\"Not yours\\"}]"}' } }, "Not yours"],
  [{ error: "This item is either missing" }, "This item is either missing"],
  [{ error: { error: { code: 7 } } }, '{"code":7}'],
  [{ error: new Error("No space left") }, "No space left"],
  [undefined, "Error Downloading"],
])("tells of %j: %s", (fault, text) => {
  expect(reasonOf(fault)).toBe(text);
});
