import { groupsOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/groups";

/** Words that two texts have in a row. */
export interface Run {
  /** Where it starts in either text. */
  starts: [number, number];
  length: number;
}

/** Fewer words in a row may be the same by chance. */
const SHORTEST = 6;

/** Finds what two versions of a text share: the longest run of words, and others before and after it. */
export function sharedRuns(one: readonly string[], other: readonly string[]): Run[] {
  const longest = longestRun(one, other);
  if (longest.length < SHORTEST) return [];
  const [start, otherStart] = longest.starts;
  const [end, otherEnd] = longest.starts.map((place) => place + longest.length) as Run["starts"];
  const later = sharedRuns(one.slice(end), other.slice(otherEnd)).map(
    ({ starts, length }): Run => ({ starts: [starts[0] + end, starts[1] + otherEnd], length }),
  );
  return [...sharedRuns(one.slice(0, start), other.slice(0, otherStart)), longest, ...later];
}

/** Compares only where `SHORTEST` words are the same: two long texts have hundreds of millions of pairs of words. */
function longestRun(one: readonly string[], other: readonly string[]): Run {
  const wordsAt = (text: readonly string[], place: number) => text.slice(place, place + SHORTEST).join(" ");
  const places = groupsOf([...other.keys()], (place) => wordsAt(other, place));
  let longest: Run = { starts: [0, 0], length: 0 };
  for (const at of one.keys()) {
    for (const place of places.get(wordsAt(one, at)) ?? []) {
      if (at > 0 && one[at - 1] === other[place - 1]) continue; // a run that starts earlier
      let length = 0;
      while (at + length < one.length && one[at + length] === other[place + length]) length++;
      if (length > longest.length) longest = { starts: [at, place], length };
    }
  }
  return longest;
}
