import { BaseSequencer } from "vitest/node";

/** Each of these takes a minute or two, most of which it waits itself. */
const LONG = /\/interrupted\/|\.sync\/src\/upload\/|\.dpxdelivery\/src\/transactions\.test/;
const JOURNEY = /\/journeys\//;

/** Whatever begins last is waited for alone: that shall be something short. Among their like, Vitest takes large files first. */
export class LongestFirst extends BaseSequencer {
  /** @param {import("vitest/node").TestSpecification[]} files @override */
  async sort(files) {
    const sorted = await super.sort(files);
    const long = sorted.filter(({ moduleId }) => LONG.test(moduleId));
    const others = sorted.filter((file) => !long.includes(file)).sort((a, b) => turnOf(a) - turnOf(b));
    const beside = others.splice(0, long.length); // which work while the long ones wait
    return [...long.flatMap((file, index) => [file, ...beside.slice(index, index + 1)]), ...others];
  }
}

/**
 * A shared process goes on only if the next file shares it, too.
 * @param {import("vitest/node").TestSpecification} file
 */
function turnOf({ moduleId, project }) {
  if (JOURNEY.test(moduleId)) return 0;
  return project.config.isolate ? 1 : 2;
}
