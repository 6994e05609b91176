import { availableParallelism } from "node:os";
import { playwright } from "@vitest/browser-playwright";
import { defineConfig } from "vitest/config";
import type { BrowserConfigOptions } from "vitest/node";
import { findChromium } from "./tools/chromium.mjs";
import { css } from "./tools/icons.mjs";
import { LongestFirst } from "./tools/longest-first.mjs";
import { snippets } from "./tools/snippets.mjs";
import "./tools/test-environment.mjs";

/** Each has a process of its own: syncs may still be at work when a test ends, and what languages were given to say stays. */
const TESTS_ALONE = [
  "web/modules/*.sync/**/*.test.ts",
  "web/com.tarvonel.client.lib/src/datetimeutils/*.test.ts",
  "journeys/random-prices.test.ts",
];
const BROWSER_TESTS = "**/*.browser.test.ts";
/** Tests in which a true finger scrolls. In a page that others have worked in, the browser may give its scrolls to nobody. */
const FINGER_TESTS = "**/*.finger.browser.test.ts";

/** Tests use real parts, and other work may keep the machine busy: only what hangs runs into these times. */
const LIMITS = {
  testTimeout: 240_000,
  hookTimeout: 240_000,
  chaiConfig: { truncateThreshold: 200 }, // letters of each value in the names of tests, and in what failures say
  expect: { poll: { timeout: 30_000 } },
  setupFiles: ["tools/patience.ts"],
};

const browser = (): BrowserConfigOptions => ({
  enabled: true,
  headless: true,
  screenshotFailures: false,
  viewport: { width: 1180, height: 820 },
  provider: playwright({ launchOptions: { executablePath: findChromium() } }),
  instances: [{ browser: "chromium" }],
});

/** What only a few tests need. Found out late, it would have the page of others load anew in the middle. */
const optimizeDeps = {
  include: ["lit-html/directive.js", "lit-html/directives/unsafe-html.js", "signature_pad", "axe-core"],
};

export default defineConfig({
  test: {
    maxWorkers: availableParallelism(),
    sequence: { sequencer: LongestFirst },
    projects: [
      {
        plugins: [snippets],
        test: {
          ...LIMITS,
          name: "alone",
          include: TESTS_ALONE,
          exclude: [BROWSER_TESTS],
        },
      },
      {
        plugins: [snippets],
        test: {
          ...LIMITS,
          name: "node",
          include: ["{web,platform,tools,journeys}/**/*.test.ts"],
          exclude: [BROWSER_TESTS, ...TESTS_ALONE],
          maxConcurrency: 6, // technicians who work at once in one file
          isolate: false,
          setupFiles: ["tools/reset-globals.ts", ...LIMITS.setupFiles],
        },
      },
      {
        css,
        optimizeDeps,
        test: {
          ...LIMITS,
          name: "browser",
          include: [`{web,platform,gallery}/${BROWSER_TESTS}`],
          exclude: [FINGER_TESTS],
          browser: browser(),
        },
      },
      {
        css,
        optimizeDeps,
        test: {
          ...LIMITS,
          name: "fingers",
          include: [`{web,platform}/${FINGER_TESTS}`],
          browser: { ...browser(), fileParallelism: false },
        },
      },
    ],
  },
});
