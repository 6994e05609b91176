/*
 * Checks which departures from strict JSON `readJson` accepts, namely comments within a line and a
 * comma after the last entry, and that it refuses others with an error that quotes the text.
 */
import { expect, it } from "vitest";
import { readJson } from "#lib/utils/json-reader";

it.each([
  ["plain JSON", '{"a": [1, true, null, "x"]}', { a: [1, true, null, "x"] }],
  ["a comment between two members", '{"a": 1, /* why "b" is here */ "b": 2}', { a: 1, b: 2 }],
  ["a comma behind the last entry", '{"a": [1, 2, /* more to come */ ], }', { a: [1, 2] }],
  ["a comment inside a text", '{"a": "/* kept */ \\" ,}", /**/ "b": 1}', { a: '/* kept */ " ,}', b: 1 }],
  ["an empty text", "", null],
  ["a value that is no text", 7, null],
])("reads %s", (_name, text, value) => {
  expect(readJson(text)).toEqual(value);
});

// Tokens are joined with blanks, so leaving out a comment can't turn 1 and 2 into 12.
it.each([
  ["a comment over two lines", '{"a": 1 /* one\ntwo */}'],
  ["a line comment", '{"a": 1} // done'],
  ["a text in single quotes", "{'a': 1}"],
  ["a key without quotes", "{a: 1}"],
  ["two values without a comma", "[1 /* and */ 2]"],
  ["a comma without a value", "[,]"],
  ["script", '{"a": alert(1)}'],
])("refuses %s", (_name, text) => {
  // The blanks added here are trimmed before the error quotes the text.
  expect(() => readJson(` ${text} `)).toThrow(`Invalid JSON: ${text}`);
});
