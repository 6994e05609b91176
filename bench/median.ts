/** The median of several runs, so that one disturbed run doesn't count. */
export async function median(runs: number, run: () => Promise<number>): Promise<number> {
  const times: number[] = [];
  for (let count = 0; count < runs; count++) times.push(await run());
  return middleOf(times);
}

export function middleOf(numbers: number[]): number {
  return numbers.toSorted((a, b) => a - b)[Math.floor(numbers.length / 2)]!;
}
