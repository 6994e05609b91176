import { readFileSync } from "node:fs";
import { BaseSequencer } from "vitest/node";

/** The first line of a long test file. Write it there, and the file starts early. */
const LONG = "// takes a minute or more\n";

/**
 * Starts long test files first: if one of them started last, everything would have to wait for it. Vitest itself only puts
 * large files first.
 */
export class LongestFirst extends BaseSequencer {
  /** @param {import("vitest/node").TestSpecification[]} files @override */
  async sort(files) {
    const sorted = await super.sort(files);
    const long = sorted.filter(({ moduleId }) => readFileSync(moduleId, "utf8").startsWith(LONG));
    const others = sorted.filter((file) => !long.includes(file));
    const journeys = others.filter(isJourney);
    const alone = others.filter(({ project }) => project.config.isolate);
    // files that share a process have to follow each other: the process ends unless the next file shares it
    const short = others.filter((file) => !journeys.includes(file) && !alone.includes(file));
    return [
      ...mix(
        long.filter(isJourney),
        long.filter((file) => !isJourney(file)),
      ),
      ...mix(journeys, alone),
      ...short,
    ];
  }
}

/** @param {import("vitest/node").TestSpecification} file */
const isJourney = ({ moduleId }) => moduleId.includes("/journeys/");

/**
 * Mixes the groups evenly: journeys mostly wait for their browser, while other tests keep the processor busy.
 * @template T @param {T[][]} groups @returns {T[]}
 */
function mix(...groups) {
  const placed = groups.flatMap((files) => files.map((file, index) => ({ file, place: index / files.length })));
  return placed.sort((a, b) => a.place - b.place).map(({ file }) => file);
}
