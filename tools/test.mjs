// Everything that has to pass before a change is accepted: types and style, the build, and the tests in Node and Chromium.
// Words after "--" choose test files: `npm test -- deferred` runs only the tests, and only these.
import { spawnSync } from "node:child_process";

const chosen = process.argv.slice(2);
/** On Windows, npm and npx are scripts. */
const shell = process.platform === "win32";

if (chosen.length === 0) step("npm", "run", "check");
step("node", "tools/build.mjs", "--if-changed");
step("npx", "vitest", "run", ...chosen);

/** @param {string} command @param {string[]} words */
function step(command, ...words) {
  const { status } = spawnSync(command, words, { stdio: "inherit", shell });
  if (status !== 0) process.exit(status ?? 1);
}
