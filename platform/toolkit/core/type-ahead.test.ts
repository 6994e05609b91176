import { expect, it } from "vitest";
import { TypeAhead } from "./type-ahead.ts";

const CHOICES = ["--None--", "Canceled", "Closed", "In Progress", "Open"];

it.each([
  ["the first with the letter", [["o", 0]], 4],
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
    4,
  ],
  ["nothing that isn't there", [["x", 0]], undefined],
] as const)("finds %s", (_, keys, expected) => {
  const typeAhead = new TypeAhead();
  let position: number | undefined = 0;
  for (const [key, time] of keys) {
    position = typeAhead.find({ key, timeStamp: time + 5000 } as KeyboardEvent, CHOICES, position ?? 0);
  }
  expect(position).toBe(expected);
});
