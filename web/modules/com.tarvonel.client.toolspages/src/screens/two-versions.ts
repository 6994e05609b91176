/** Shows two versions of a long text: at first only what differs, with the words next to it. */
import { escapeMarkup } from "#lib/utils";
import { sharedRuns } from "./shared-runs.ts";

/** Words: some six lines of half a phone's width. */
const AT_FIRST = 20;
/** Words that are shown of the shared text on either side of a difference. */
const NEXT_TO_IT = 2;

type Look = "different" | "next to it" | "shared";

const segmenter = new Intl.Segmenter(undefined, { granularity: "word" });

/** The markup of both versions, or nothing if they are short enough to be shown whole. */
export function twoVersions(mine: string, theirs: string): string[] | undefined {
  const versions = [mine, theirs].map(wordsOf);
  if (versions.every(({ length }) => length <= AT_FIRST)) return undefined;
  const bare = versions.map((words) => words.map((word) => word.trimEnd()));
  const isOnlyLayout = bare[0]!.join(" ") === bare[1]!.join(" "); // then only breaks and blanks can stand out
  const [one, other] = isOnlyLayout ? versions : bare;
  const runs = sharedRuns(one!, other!);
  const isBeginning = (places: number[]) => places.every((place) => place === 0);
  const isEnd = (places: number[]) => places.every((place, side) => place === versions[side]!.length);
  return versions.map((words, side) => {
    const looks = words.map((): Look => "different");
    for (const { starts, length } of runs) {
      const ends = starts.map((start) => start + length);
      const [start, end] = [starts[side]!, ends[side]!];
      looks.fill("next to it", start, end);
      looks.fill("shared", isBeginning(starts) ? start : start + NEXT_TO_IT, isEnd(ends) ? end : end - NEXT_TO_IT);
    }
    return draw(words, looks);
  });
}

/** Each word with the signs and blanks after it. */
function wordsOf(text: string): string[] {
  const words: string[] = [];
  for (const { segment, isWordLike } of segmenter.segment(text)) {
    if (isWordLike || words.length === 0) words.push(segment);
    else words.push(words.pop() + segment);
  }
  return words;
}

function draw(words: readonly string[], looks: readonly Look[]): string {
  const rest = '<span class="tools-rest">';
  let room = AT_FIRST;
  const drawn = words.map((word, at) => {
    const text = looks[at] === "different" ? `<mark>${escapeMarkup(word)}</mark>` : escapeMarkup(word);
    return looks[at] !== "shared" && room-- > 0 ? text : `${rest}${text}</span>`;
  });
  const text = drawn.join("").replaceAll(`</span>${rest}`, "").replaceAll("</mark><mark>", "");
  return text.replaceAll(rest, `<span class="tools-gap">… </span>${rest}`);
}
