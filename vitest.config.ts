import { playwright } from "@vitest/browser-playwright";
import { defineConfig } from "vitest/config";
import { findChromium } from "./tools/chromium.mjs";

const BROWSER_TESTS = "**/*.browser.test.ts";

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: "node",
          include: ["{web,platform,tools}/**/*.test.ts"],
          exclude: [BROWSER_TESTS],
        },
      },
      {
        test: {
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
          name: "journeys",
          include: ["journeys/**/*.test.ts"],
          fileParallelism: false,
          testTimeout: 60_000,
          hookTimeout: 60_000,
        },
      },
    ],
  },
});
