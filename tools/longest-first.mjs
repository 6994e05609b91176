import { BaseSequencer } from "vitest/node";

/** Whatever begins last is waited for alone. These take a minute or two each, and mostly wait themselves. */
const LONG = /\/interrupted\/|\.sync\/src\/upload\/|\/dpxdelivery\/src\/transactions\.test/;

/** Vitest takes the projects by their names, and the largest files of each first: journeys, then what runs in Node. */
export class LongestFirst extends BaseSequencer {
  /** @param {import("vitest/node").TestSpecification[]} files @override */
  async sort(files) {
    const sorted = await super.sort(files);
    const isLong = (/** @type {typeof files[0]} */ { moduleId }) => LONG.test(moduleId);
    return [...sorted.filter(isLong), ...sorted.filter((file) => !isLong(file))];
  }
}
