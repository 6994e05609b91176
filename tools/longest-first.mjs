import { BaseSequencer } from "vitest/node";

/** Each of these takes a minute or two, most of which it waits itself. */
const LONG = /\/interrupted\/|\.sync\/src\/upload\/|\.dpxdelivery\/src\/transactions\.test/;

/** Whatever begins last is waited for alone: that shall be something short. Among their like, Vitest takes large files first. */
export class LongestFirst extends BaseSequencer {
  /** @param {import("vitest/node").TestSpecification[]} files @override */
  async sort(files) {
    const sorted = await super.sort(files);
    return sorted.sort((a, b) => turnOf(a) - turnOf(b));
  }
}

/**
 * Those that share processes come last: a process goes on only if the next file shares it, too.
 * @param {import("vitest/node").TestSpecification} file
 */
function turnOf({ moduleId, project }) {
  if (LONG.test(moduleId)) return 0;
  return project.config.isolate ? 1 : 2;
}
