/*
 * Feeds key sequences to a fresh `TypeAhead` and checks the position that the last key leads to.
 * Each result becomes the current position for the next key, as in a list that follows the typing.
 */
import { expect, it } from "vitest";
import { TypeAhead } from "./type-ahead.ts";

const CHOICES = ["--None--", "Canceled", "Closed", "In Progress", "In Transit", "Open"];

it.each([
  ["the first with the letter", [["o", 0]], 5],
  [
    "letter by letter",
    [
      ["c", 0],
      ["l", 200],
    ],
    2,
  ],
  [
    "from one to the next with the same letter, and round",
    [
      ["c", 0],
      ["c", 200],
      ["c", 400],
    ],
    1,
  ],
  [
    "anew after a pause",
    [
      ["c", 0],
      ["o", 2000],
    ],
    5,
  ],
  [
    "what has blanks",
    [
      ["i", 0],
      ["n", 100],
      [" ", 200],
      ["t", 300],
    ],
    4,
  ],
  [
    "nothing by a blank that presses",
    [
      ["o", 0],
      [" ", 100],
    ],
    undefined,
  ],
  ["nothing that isn't there", [["x", 0]], undefined],
] as const)("finds %s", (_, keys, expected) => {
  const typeAhead = new TypeAhead();
  let position: number | undefined = 0;
  for (const [key, time] of keys) {
    // Pressing "c" three times leads from 0 to 1, then 2, then past the end of the list back to 1.
    position = typeAhead.find({ key, timeStamp: time + 5000 } as KeyboardEvent, CHOICES, position ?? 0);
  }
  expect(position).toBe(expected);
});
