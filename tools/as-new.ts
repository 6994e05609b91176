// Most test files in Node take turns in a few processes, since a new one loads what they stand on for longer than they run.
// Each finds everything as the first one did: no module that has run, no name among the globals, the process's settings, and
// nothing that would go on for as long as a page lives.
import dayjs from "dayjs";
import { vi } from "vitest";

const FIRST = Symbol.for("what the first test file found");
/** The test runner keeps its own state there. */
const RUNNER = /^__vite/;

const place = globalThis as { [FIRST]?: ReturnType<typeof lookAround> };
place[FIRST] ??= lookAround();
const { names, settings, intervals } = place[FIRST];

vi.useRealTimers();
vi.unstubAllGlobals();
for (const interval of intervals.splice(0)) clearInterval(interval);
for (const name of Object.getOwnPropertyNames(globalThis)) {
  if (!names.has(name) && !RUNNER.test(name)) Reflect.deleteProperty(globalThis, name);
}
for (const name of Object.keys(process.env)) {
  if (!(name in settings)) delete process.env[name];
}
Object.assign(process.env, settings);
vi.resetModules();
dayjs.locale("en"); // a package's module stays, and with it the language that it speaks

function lookAround() {
  const intervals: NodeJS.Timeout[] = [];
  const begin = globalThis.setInterval;
  globalThis.setInterval = ((...words: Parameters<typeof begin>) => {
    const interval = begin(...words);
    intervals.push(interval);
    return interval;
  }) as typeof begin;
  return { names: new Set(Object.getOwnPropertyNames(globalThis)), settings: { ...process.env }, intervals };
}
