/*
 * Follows a laptop's usage reports through a failed sync, a restart and later syncs. The laptop is
 * set up and signed in once for the file; the test steers the org through its switches, then looks
 * both at the files waiting in the container's queue and at the reports that reached the org.
 */
import type { Browser } from "playwright-core";
import { afterAll, beforeAll, expect, it } from "vitest";
import { type Org, startOrg } from "#org/org";
import { openBrowser } from "./browser.ts";
import { Device } from "./device.ts";

let browser: Browser;
let org: Org;
let laptop: Device;

beforeAll(async () => {
  [org, browser] = await Promise.all([startOrg(), openBrowser()]);
  laptop = new Device(browser, "laptop", org.address);
  await laptop.start();
  await laptop.signIn();
  await laptop.waitUntilReady();
});
afterAll(async () => {
  await laptop.throwAway();
  await browser.close();
  await org.stop();
});

/** The names of the reports that wait in the container to be sent. */
const waiting = () =>
  laptop.page.evaluate(async () => {
    const { Facade } = com.tarvonel.client.offline.sal.model.nativeservice;
    const { data } = await Facade.createFileRequest().execute({ operation: "LIST", file: "{QueueDirectory}" });
    return (JSON.parse(data) as { FileList: string[] }).FileList;
  });

it("reports a laptop's syncs, keeps what nobody takes, and sends it once as soon as somebody does", async () => {
  // With this setting a sync that succeeds should leave no report, which the count of one further
  // down confirms.
  org.switches.usageLogging = "error";
  await laptop.sync();
  // The first mishap keeps reports from getting through, the second makes the sync itself fail.
  // Both are needed to leave a report waiting.
  org.switches.mishaps.push({ kind: "cut", on: "/resource/clienterror/" });
  org.switches.mishaps.push({ kind: "broken", on: "ONE_CALL_SYNC" });
  await laptop.editOrder("WO-00003", "City", "Ringstorp");
  await laptop.page.evaluate(() => {
    (KLOR.getCurrentApplication() as unknown as { runManualSyncBackground(): void }).runManualSyncBackground();
  });
  await expect.poll(waiting).toHaveLength(1);
  expect(org.usageReports).toEqual([]);

  await laptop.stop(); // for a day
  org.switches.mishaps.length = 0;
  org.switches.usageLogging = "always"; // set before the start, which may begin a sync by itself
  await laptop.start();
  await laptop.waitUntilReady();
  await laptop.sync();
  await expect.poll(waiting).toEqual([]);
  await laptop.sync();
  await expect.poll(() => org.usageReports.length).toBeGreaterThan(2);
  const syncs = org.usageReports.map(({ logtype }) => logtype);
  // One error among more than two reports shows that the kept one went out and was not repeated by
  // the later sync.
  expect(syncs.filter((type) => type === "error")).toHaveLength(1);

  const failed = org.usageReports.find(({ logtype }) => logtype === "error")!;
  expect(failed.exception.data.errorRecords).toEqual([
    expect.objectContaining({ requestEventName: expect.stringContaining("ONE_CALL_SYNC") }),
  ]);
  expect(failed.clientlog.data).toContain("Sync failed in");
  // The edited order was the one change still waiting when the sync failed.
  expect(failed.recordcount).toContainEqual({ name: "ClientSyncLog", count: 1 });
  const [user] = await laptop.page.evaluate(() => {
    const console = KLOR.getCurrentApplication() as unknown as { getUserInfo(): { UserSessionId: string } };
    return [console.getUserInfo()];
  });
  // Ringstorp is the city typed above, so a report that copied the edited value would be caught.
  for (const report of org.usageReports) {
    const text = JSON.stringify(report);
    for (const secret of [user!.UserSessionId, "Ringstorp", "Northfield", "Anna Brandt"])
      expect(text).not.toContain(secret);
  }
});
