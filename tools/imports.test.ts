/*
 * Reads the module folders from disk and compares what their sources import with what their
 * manifests declare. Both tests rest on the same walk through the manifests, which gathers direct
 * and indirect dependencies; the first looks for imports outside that set, the second for modules
 * that reach themselves.
 */
import { readdirSync, readFileSync } from "node:fs";
import { expect, it } from "vitest";
import type { Manifest } from "#lib/core";

const MODULES = "web/modules/";
/**
 * Matches only double-quoted paths that go on below the module's folder:
 * "../../com.tarvonel.client.sync/src/a.ts" gives com.tarvonel.client.sync.
 */
const OTHER_MODULE = /"(?:#modules|[./]+)\/(com\.tarvonel\.client\.[\w.]+)\//g;

/** What a module imports, each page with that module loads. Types load nothing, but show who has to know whom. */
it("imports only modules that the manifest names, directly or through others", () => {
  const unnamed = readdirSync(MODULES).flatMap((id) => {
    const known = [id, ...neededBy(id)];
    return sourcesOf(id).flatMap((file) => {
      const imported = [...readFileSync(MODULES + file, "utf8").matchAll(OTHER_MODULE)].map(([, other]) => other!);
      return imported.filter((other) => !known.includes(other)).map((other) => `${file} imports ${other}`);
    });
  });
  expect(unnamed).toEqual([]);
});

it("has no modules that need each other", () => {
  expect(readdirSync(MODULES).filter((id) => neededBy(id).has(id))).toEqual([]);
});

function neededBy(id: string): Set<string> {
  const needed = new Set(dependenciesOf(id));
  // A Set's loop also visits what is added during it, so this follows whole chains. Duplicates
  // aren't added again, so even a circle ends, and the module itself appears only if it is in one.
  for (const each of needed) for (const next of dependenciesOf(each)) needed.add(next);
  return needed;
}

function dependenciesOf(id: string): string[] {
  const manifest: Manifest = JSON.parse(readFileSync(`${MODULES}${id}/manifest/module.json`, "utf8"));
  return manifest.depends.map(({ id }) => id);
}

/** Tests may import what they like. */
function sourcesOf(id: string): string[] {
  const files = readdirSync(`${MODULES}${id}/src`, { recursive: true, encoding: "utf8" });
  return files
    .filter((file) => /\.(ts|css)$/.test(file) && !/\.test\.ts$|\btesting\//.test(file))
    .map((file) => `${id}/src/${file}`);
}
