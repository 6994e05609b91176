import { playwright } from "@vitest/browser-playwright";
import { defineConfig } from "vitest/config";
import { findChromium } from "./tools/chromium.mjs";
import { css } from "./tools/signs.mjs";

const BROWSER_TESTS = "**/*.browser.test.ts";

/** Tests use real parts, and other work may keep the machine busy: only what hangs runs into these. */
const LIMITS = {
  testTimeout: 60_000,
  hookTimeout: 60_000,
  expect: { poll: { timeout: 30_000 } },
  setupFiles: ["tools/patience.ts"],
};

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          ...LIMITS,
          name: "node",
          include: ["{web,platform,tools}/**/*.test.ts"],
          exclude: [BROWSER_TESTS],
        },
      },
      {
        css,
        test: {
          ...LIMITS,
          name: "browser",
          include: [`{web,platform,gallery}/${BROWSER_TESTS}`],
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            viewport: { width: 1180, height: 820 },
            provider: playwright({ launchOptions: { executablePath: findChromium() } }),
            instances: [{ browser: "chromium" }],
          },
        },
      },
      {
        test: {
          // a technician's day against the whole system: one browser and one container at a time
          ...LIMITS,
          name: "journeys",
          include: ["journeys/**/*.test.ts"],
          fileParallelism: false,
        },
      },
    ],
  },
});
