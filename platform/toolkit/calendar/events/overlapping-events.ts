/** The top and bottom of a bar, in pixels from the beginning of its day. */
export interface Extent {
  top: number;
  bottom: number;
}

/** The part of the day's width that a bar takes, from 0 to 1. */
export interface Share {
  left: number;
  width: number;
}

/**
 * Divides the width of a day among its bars, which have to be in order of time. Events that overlap or touch are placed side by
 * side, the earliest on the left. A crowded hour makes only its own bars narrow.
 */
export function shareWidth(bars: Extent[]): Share[] {
  const columns: number[] = [];
  for (const bar of bars) {
    const taken = columns.filter((_, index) => doMeet(bars[index]!, bar));
    columns.push(lowestFree(taken));
  }
  const beside = (index: number, isWanted: (column: number) => boolean) =>
    [...bars.keys()].filter((other) => isWanted(columns[other]!) && doMeet(bars[other]!, bars[index]!));
  const fromLeft = [...bars.keys()].toSorted((one, other) => columns[one]! - columns[other]!);

  /** For each bar, how many bars share the space between its left edge and the end of the day's column. */
  const sharers: number[] = [];
  for (const index of fromLeft.toReversed()) {
    const onTheRight = beside(index, (column) => column > columns[index]!);
    sharers[index] = 1 + Math.max(0, ...onTheRight.map((other) => sharers[other]!));
  }
  const shares: Share[] = [];
  for (const index of fromLeft) {
    const onTheLeft = beside(index, (column) => column < columns[index]!).map((other) => shares[other]!);
    const left = Math.max(0, ...onTheLeft.map((other) => other.left + other.width));
    shares[index] = { left, width: (1 - left) / sharers[index]! };
  }
  return shares;
}

function doMeet(one: Extent, other: Extent): boolean {
  return one.top <= other.bottom && other.top <= one.bottom;
}

function lowestFree(taken: number[]): number {
  let column = 0;
  while (taken.includes(column)) column++;
  return column;
}
