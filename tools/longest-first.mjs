import { BaseSequencer } from "vitest/node";

/** These take a minute or more. They begin in this order: the tests without a browser keep one core busy each, journeys several. */
const LONG = [
  "/journeys/random-taps",
  "/interrupted/disk",
  "/journeys/phone-tools",
  "/interrupted/power",
  "/journeys/tools",
  "/interrupted/server",
  "/journeys/sign-in",
  "/interrupted/connection",
  ".dpxdelivery/src/transactions",
  "/journeys/edit-order",
  "client.sync/src/upload/upload",
  "/journeys/phone-console",
  "/journeys/service-report",
  "/journeys/phone-edit",
  "/journeys/change-of-technician",
  "/journeys/every-page",
  "/journeys/interrupted-saves",
  "/journeys/second-start",
].map((name) => `${name}.test.ts`);

/** Whatever begins last is waited for alone: that shall be something short. Among the others, Vitest takes large files first. */
export class LongestFirst extends BaseSequencer {
  /** @param {import("vitest/node").TestSpecification[]} files @override */
  async sort(files) {
    const sorted = await super.sort(files);
    const long = LONG.flatMap((name) => sorted.filter(({ moduleId }) => moduleId.endsWith(name)));
    const others = sorted.filter((file) => !long.includes(file));
    const journeys = others.filter(isJourney);
    const alone = others.filter(({ project }) => project.config.isolate);
    // a shared process goes on only if the next file shares it, too
    const short = others.filter((file) => !journeys.includes(file) && !alone.includes(file));
    return [...long, ...mix(journeys, alone), ...short];
  }
}

/** @param {import("vitest/node").TestSpecification} file */
const isJourney = ({ moduleId }) => moduleId.includes("/journeys/");

/** Evenly: some wait much, while others keep the processor busy. @template T @param {T[][]} groups @returns {T[]} */
function mix(...groups) {
  const placed = groups.flatMap((files) => files.map((file, index) => ({ file, place: index / files.length })));
  return placed.sort((a, b) => a.place - b.place).map(({ file }) => file);
}
