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

function longestRun(one: readonly string[], other: readonly string[]): Run {
  // numbers are compared faster than words, which a long text has millions of pairs of
  const numbers = new Map(other.map((word, at) => [word, at]));
  const others = Uint32Array.from(other, (word) => numbers.get(word)!);
  /** How many words before each place of the other text are the last ones of this text, too. */
  const lengths = new Uint32Array(other.length + 1);
  let longest: Run = { starts: [0, 0], length: 0 };
  for (const [at, word] of one.entries()) {
    const number = numbers.get(word);
    for (let end = other.length; end > 0; end--) {
      const length = others[end - 1] === number ? lengths[end - 1]! + 1 : 0;
      lengths[end] = length;
      if (length > longest.length) longest = { starts: [at + 1 - length, end - length], length };
    }
  }
  return longest;
}
