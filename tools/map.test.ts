/*
 * Takes the paths in backquotes out of ARCHITECTURE.md and checks that each exists on disk.
 */
import { existsSync, readFileSync } from "node:fs";
import { expect, it } from "vitest";

const MODULES = "web/modules/com.tarvonel.client.";
const TOP = ["platform", "web", "gallery", "journeys", "bench", "tools"];

it("names only files and folders that are there", () => {
  const map = readFileSync("ARCHITECTURE.md", "utf8");
  const paths = [...map.matchAll(/`([\w.-]+\/[\w./-]*[\w-])`/g)].map(([, path]) => path!);
  // Without this, a pattern that matches nothing would let the next check pass on an empty list.
  expect(paths.length).toBeGreaterThan(20);
  expect(paths.filter((path) => !existsSync(wholePath(path)))).toEqual([]);
});

function wholePath(path: string): string {
  const [first, ...rest] = path.split("/") as [string, ...string[]];
  // Other paths begin with a module's short name: `sync/a.ts` becomes
  // web/modules/com.tarvonel.client.sync/src/a.ts.
  return TOP.includes(first) ? path : `${MODULES}${first}/src/${rest.join("/")}`;
}
