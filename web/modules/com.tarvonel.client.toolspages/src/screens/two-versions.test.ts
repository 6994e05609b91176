/*
 * Checks the markup of twoVersions() by what a reader sees at first. read() turns the markup into
 * plain text with brackets, and each case compares both sides with such texts.
 */
import { expect, it } from "vitest";
import { twoVersions } from "./two-versions.ts";

/**
 * This has 17 words and SEAL 16, so together they exceed the 20 that are shown at first. In the
 * fourth case the 17 and "Please check the" fill those 20.
 */
const LOSS = "The pump loses pressure after some twenty minutes of work, and the gauge falls below two bar.";
const SEAL = "Please check the seal of the second stage, since it was leaking at the last maintenance.";

/** What is read at first, with what stands out in brackets. */
function read(markup: string): string {
  // The folded text goes first, with its content; then the other span tags go, which keeps the "…
  // " of the gap.
  const folded = markup.replace(/<span class="tools-rest">.*?<\/span>/gs, "").replace(/<\/?span.*?>/g, "");
  return folded.replaceAll("<mark>", "[").replaceAll("</mark>", "]").replace(/\s+/g, " ").trim();
}

it.each([
  [
    "a sentence that each has added at the end",
    [`${LOSS} ${SEAL} Replaced it.`, `${LOSS} ${SEAL}\nCall <Ann>.`],
    ["… last maintenance. [Replaced it.]", "… last maintenance. [Call &lt;Ann&gt;.]"],
  ],
  [
    "sentences in different places",
    [`${LOSS} Replaced it. ${SEAL}`, `${LOSS} ${SEAL} Call Ann.`],
    [
      "… two bar. [Replaced it. ]Please check … last maintenance.",
      "… two bar. Please check … last maintenance. [Call Ann.]",
    ],
  ],
  [
    "one word",
    [`${LOSS} ${SEAL}`, `${LOSS} ${SEAL}`.replace("second", "third")],
    ["… of the [second ]stage, since …", "… of the [third ]stage, since …"],
  ],
  [
    "the beginning of a text that only one has",
    ["Not Entered", `${LOSS} ${SEAL}`],
    ["[Not Entered]", `[${LOSS} Please check the ]…`],
  ],
  [
    "a break between lines that only one has",
    [`${LOSS}\n${SEAL}`, `${LOSS} ${SEAL}`],
    ["… below two [bar. ]Please check …", "… below two [bar. ]Please check …"],
  ],
  ["short texts whole", ["Kiel", "Kiel, Harbour"], undefined],
])("shows of two versions %s", (_, [mine, theirs], expected) => {
  // For short texts the result is undefined, which "?." passes on to the comparison.
  expect(twoVersions(mine!, theirs!)?.map(read)).toEqual(expected);
});
