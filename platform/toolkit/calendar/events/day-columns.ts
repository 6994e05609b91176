/** From where to where a bar reaches, in pixels from the beginning of its day. */
export interface Extent {
  top: number;
  bottom: number;
}

/** Which columns of its day a bar takes. */
export interface Columns {
  /** The first one, from 0. */
  position: number;
  /** How many, up to the next bar beside it. */
  width: number;
}

/** Shares a day among its bars, the earliest first: those that meet or touch stand beside each other, so that none is hidden. */
export function shareColumns(bars: Extent[]): Columns[] {
  const positions: number[] = [];
  for (const bar of bars) {
    const taken = positions.filter((_, index) => doMeet(bars[index]!, bar));
    positions.push(lowestFree(taken));
  }
  const count = Math.max(0, ...positions) + 1;
  return positions.map((position, index) => {
    const isBeside = (other: number, at: number) => other > position && doMeet(bars[at]!, bars[index]!);
    return { position, width: Math.min(count, ...positions.filter(isBeside)) - position };
  });
}

function doMeet(one: Extent, other: Extent): boolean {
  return one.top <= other.bottom && other.top <= one.bottom;
}

function lowestFree(taken: number[]): number {
  let position = 0;
  while (taken.includes(position)) position++;
  return position;
}
