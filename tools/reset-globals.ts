// Most test files in Node share a few processes, since a new process takes longer to load their common code than they take to
// run. After each file, this resets the process to its first state: no loaded modules, no added globals, unchanged settings,
// and none of the timers that would run as long as a page lives.
import dayjs from "dayjs";
import { vi } from "vitest";

const FIRST = Symbol.for("what the first test file found");
/** Milliseconds. A timer with a longer pause may outlast its test file, and run during the next ones. */
const LONG = 10_000;
/** The test runner keeps its own state there. */
const RUNNER = /^__vite/;

const place = globalThis as { [FIRST]?: ReturnType<typeof lookAround> };
place[FIRST] ??= lookAround();
const { names, settings, timers } = place[FIRST];

vi.useRealTimers();
vi.unstubAllGlobals();
for (const timer of timers.splice(0)) clearTimeout(timer);
for (const name of Object.getOwnPropertyNames(globalThis)) {
  if (!names.has(name) && !RUNNER.test(name)) Reflect.deleteProperty(globalThis, name);
}
for (const name of Object.keys(process.env)) {
  if (!(name in settings)) delete process.env[name];
}
Object.assign(process.env, settings);
vi.resetModules();
dayjs.locale("en"); // packages aren't loaded again, so this one would keep its language

function lookAround() {
  const timers: NodeJS.Timeout[] = [];
  for (const name of ["setInterval", "setTimeout"] as const) {
    const begin = globalThis[name] as typeof setTimeout;
    const noting = (act: () => void, delay?: number, ...words: []) => {
      const timer = begin(act, delay, ...words);
      if (name === "setInterval" || Number(delay) >= LONG) timers.push(timer);
      return timer;
    };
    Object.assign(globalThis, { [name]: Object.defineProperties(noting, Object.getOwnPropertyDescriptors(begin)) });
  }
  return { names: new Set(Object.getOwnPropertyNames(globalThis)), settings: { ...process.env }, timers };
}
