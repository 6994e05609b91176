// takes a minute or more
import { it, vi } from "vitest";
import type { LoadVersion } from "#lib/core";
import { browser, org } from "./demonstration.ts";
import { chooseScripts, Device } from "./device.ts";

// a laptop starts nine times in one test: if it hangs, the wait for a single page ends much sooner
vi.setConfig({ testTimeout: 900_000 });

/**
 * The record that showRecord opens in each round; its page must then show "FM-20 No. 1001".
 */
const MACHINE = "a0I000000000001EAA";

type Form = Device["form"];

/** Each page that a device may start with, and the first text on it. */
const PAGES: [Form, page: string, seen: string, versions?: LoadVersion[]][] = [
  ["phone", "unified-index.html", "Northfield Dairy", ["debug", "min", "micro"]],
  ["phone", "android-index.html", "Northfield Dairy"],
  ["tablet", "unified-index.html", "Northfield Dairy", ["debug", "min", "micro"]],
  ["laptop", "offline-index.html", "Northfield Dairy", ["debug", "min", "micro"]],
  ["laptop", "dpxconsole-largemodern-index.html", "Northfield Dairy"],
  ["laptop", "dpxconsole-android-index.html", "Northfield Dairy"],
  ["laptop", "asterwell-index.html", "Northfield Plant", ["debug", "min", "micro"]],
  ["laptop", "asterwell-embedded-index.html", "Northfield Plant"],
];

// The three forms run side by side, so expect comes from the test's own context, which ties a
// failed assertion to the right test.
it.concurrent.for<Form>(["phone", "tablet", "laptop"])(
  "a %s starts with every page and load version, and opens the explorer there",
  async (form, { expect, onTestFinished }) => {
    const device = new Device(browser, form, org.address);
    // Registered before the start, so the device is thrown away even when starting or signing in
    // fails.
    onTestFinished(() => device.throwAway());
    await device.start();
    device.container.switches.hasExplorer = true;
    await device.signIn();
    await device.waitUntilReady();
    const { container } = device;

    // A row without versions runs with "debug" alone. For the laptop that makes 3 + 1 + 1 + 3 + 1
    // = 9 rounds, for the phone 4 and for the tablet 3.
    for (const [, name, seen, versions = ["debug" as const]] of PAGES.filter(([its]) => its === form)) {
      for (const version of versions) {
        // The new page belongs to the same browser context, so it shares the stored data of the
        // old one. It must also become device.page, because the next round opens from that page
        // and closes it.
        const page = await device.page.context().newPage();
        await device.page.close();
        device.page = page;
        const faults: string[] = [];
        // Listening begins before goto, so that errors thrown while the page loads are collected
        // too.
        page.on("pageerror", ({ message }) => faults.push(message));
        await chooseScripts(page, version);
        await page.goto(`${container.origin}/${name}`);
        await page.getByText(seen).filter({ visible: true }).first().waitFor();
        if (!name.startsWith("asterwell")) {
          await device.showRecord(MACHINE);
          await page.getByText("FM-20 No. 1001", { exact: true }).filter({ visible: true }).first().waitFor();
          await page.locator(".dpx-console-titlebar").getByRole("button", { name: "Actions" }).tap();
          await page.getByRole("button", { name: "Open tree view" }).tap();
          // a failure then tells what the page shows instead
          const seenThere = () => device.explorer.locator("body").ariaSnapshot();
          await expect.poll(seenThere, { timeout: 60_000 }).toContain('button "Search"');
        }
        // Checked at the end of a round, so errors from opening the explorer count as well; the
        // label tells which page and version failed.
        expect(faults, `${name}, ${version}`).toEqual([]);
      }
    }
  },
);
