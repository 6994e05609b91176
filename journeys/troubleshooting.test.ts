/*
 * Tests the troubleshooting step of an order on a shared tablet: its documents, its conversation
 * and its unsent posts. What one test downloads or posts is still there for the next, so the order
 * of the tests matters, and each begins by opening the step anew. Trouble is caused through
 * switches on the org, such as delays and mishaps, and on the tablet's container, which can cut
 * the network. Results are read from the page, from the list of what the tablet has opened, and
 * from the client's database.
 */
import { existsSync } from "node:fs";
import { rm } from "node:fs/promises";
import type { Locator, Page } from "playwright-core";
import { beforeEach, expect, it } from "vitest";
import type { Org } from "#org/org";
import type { Device } from "./device.ts";
import { shareDevice } from "./shared-device.ts";

let org: Org;
let tablet: Device;
let page: Page;

shareDevice("tablet", (filled) => {
  // The parentheses make this an assignment to the outer variables; without them, the brace would
  // open a block.
  ({ org, device: tablet } = filled);
  page = tablet.page;
});
beforeEach(async () => {
  // The switches outlive a test, so a delay of 60 seconds or a lost signal would otherwise carry
  // over into the next one.
  org.switches.delay = 0;
  tablet.container.switches.noNetwork = false;
  await tablet.takeStep(1, "Troubleshooting");
  await page.getByText("Troubleshooting - Filling Machine FM-20").waitFor();
});

const MANUAL = "Filling Machine FM-20 Manual.pdf";

async function loseSignal(): Promise<void> {
  tablet.container.switches.noNetwork = true;
  // Both outcomes of the check resolve, to true or false, so that the poll can compare a plain
  // boolean.
  const isConnected = () =>
    page.evaluate(() => {
      const manager = KLOR.getClient().getServiceInstance("com.tarvonel.client.syncmanager")!;
      return new Promise((tell) => {
        const answer = manager.checkConnectivity({ delay: 1 });
        answer.done(() => tell(true)).fail(() => tell(false));
      });
    });
  // Returns once the client's own check fails, so that later steps don't race against a connection
  // it still takes for alive.
  await expect.poll(isConnected).toBe(false);
}

/**
 * Keeps hidden duplicates out of the collected texts, and out of taps, which Playwright refuses if
 * a locator matches several elements.
 */
function visible(locator: Locator): Locator {
  return locator.filter({ visible: true });
}

/**
 * Without exact, a name matches as a substring in any case, so "OK" would also find a button
 * called "Look up".
 */
function button(name: string): Locator {
  return visible(page.getByRole("button", { name, exact: true }));
}

function documents(): Locator {
  return visible(page.locator(".troubleshoot-documents .x-row"));
}

/** Downloads a document, unless an earlier test has done so. */
async function takeAlong(name: string): Promise<void> {
  const row = documents().filter({ hasText: name });
  await row.waitFor();
  const download = row.getByRole("button", { name: "Download" });
  // count() doesn't wait, which is why the row has to be there first. A row without the button is
  // left as it is.
  if (await download.count()) await download.tap();
  // Waits for the button as well as the spinner to go, since the spinner may not have replaced the
  // button yet right after the tap.
  await row.locator(".x-cell-sign").locator("button, .x-spinner").waitFor({ state: "detached" });
}

/**
 * Reads what is shown at this moment without waiting, so callers poll it when the list may still
 * be loading.
 */
function names(): Promise<string[]> {
  return documents().locator(".x-row-name").allInnerTexts();
}

function posts(): Promise<string[]> {
  return visible(page.locator(".feed-item > .feed-text")).allInnerTexts();
}

async function openFeed(): Promise<void> {
  await visible(page.getByRole("tab", { name: "Chatter" })).tap();
  await expect.poll(posts).toContain("Which oil do you use for the FM-20?");
}

it("takes documents along, and opens them where there is no signal", async () => {
  await expect.poll(names).toEqual(["Pressure alarms", "Starting up", "Setup", MANUAL]);
  for (const name of ["Pressure alarms", MANUAL]) await takeAlong(name);

  await loseSignal();
  await documents().filter({ hasText: "Setup" }).getByRole("button", { name: "Download" }).tap();
  await visible(page.getByText("Connectivity failure")).first().waitFor();
  await button("OK").tap();
  // A failed download has to leave the button in place for another try.
  await button("Download").first().waitFor();

  await tablet.takeStep(1, "Troubleshooting");
  // Opened again without signal, the step lists just the two documents taken along; "Starting up"
  // and "Setup" have gone.
  await expect.poll(names).toEqual(["Pressure alarms", MANUAL]);
  for (const name of ["Pressure alarms", MANUAL]) {
    await documents().filter({ hasText: name }).tap();
    await expect.poll(() => tablet.opened.at(-1)).toMatch(new RegExp(`TroubleshootDocuments.*_${name}`));
  }
});

it("fetches a document again whose file has vanished from the device", async () => {
  await takeAlong("Setup");
  const row = documents().filter({ hasText: "Setup" });
  await row.tap();
  await expect.poll(() => tablet.opened.at(-1)).toContain("_Setup");
  // Taking the path from the last opened file makes sure that the file deleted is the one behind
  // this row.
  const file = tablet.opened.at(-1)!;
  await rm(file);
  await row.tap();
  await expect.poll(() => existsSync(file)).toBe(true);
});

it("has what is on the device at once, however long the office takes", async () => {
  await takeAlong("Setup");
  // The org's answers are held back for a minute, so whatever shows up quickly comes from the
  // device. "Starting up" must not have been downloaded by then; the next test does that, so it
  // has to stay behind this one.
  org.switches.delay = 60_000;
  await tablet.takeStep(1, "Troubleshooting");
  const areShown = async () => {
    const shown = await names();
    return ["Setup", "Starting up"].map((name) => shown.includes(name));
  };
  await expect.poll(areShown).toEqual([true, false]);
});

it("still shows a big document on its way to a technician who has been elsewhere meanwhile", async () => {
  const startUp = documents().filter({ hasText: "Starting up" });
  org.switches.delay = 10_000;
  await startUp.getByRole("button", { name: "Download" }).tap();
  await page.waitForTimeout(1000); // until the request has reached the org
  // The download under way keeps its 10 seconds, while the requests for reopening the step are
  // answered without delay.
  org.switches.delay = 0;
  await tablet.takeStep(1, "Troubleshooting");
  await startUp.getByRole("img", { name: "Downloading..." }).waitFor();
  await startUp.getByRole("img", { name: "Downloading..." }).waitFor({ state: "detached" });
  // Neither spinner nor button is left, which is also how takeAlong recognises a finished
  // download.
  expect(await startUp.getByRole("button", { name: "Download" }).count()).toBe(0);
});

it("asks colleagues, answers them, and gives a refused text back", async () => {
  await openFeed();
  // The count holds for the initial conversation, so this test has to run before those that add
  // posts.
  expect(await posts()).toHaveLength(3);
  const text = visible(page.locator("textarea"));

  // Refuses a single request, so the second tap on Done can send the very same text.
  org.switches.mishaps.push({ kind: "forbidden", on: "feedElementType", times: 1 });
  await button("New Post").tap();
  await text.fill("Seal <b>leaks</b> again");
  await button("Done").tap();
  await page.getByText("You may not see this").waitFor();
  expect(await text.inputValue()).toBe("Seal <b>leaks</b> again");
  await button("Done").tap();
  await expect.poll(posts).toContain("Seal <b>leaks</b> again");

  await page.locator(".feed-item", { hasText: "leaks" }).getByRole("button", { name: "Reply" }).tap();
  await text.fill("Tighten it first.");
  await button("Done").tap();
  await page.locator(".feed-comment", { hasText: "Tighten it first." }).waitFor();

  await page.getByText("https://products.demo.example/go-1").tap();
  await expect.poll(() => tablet.opened.at(-1)).toBe("https://products.demo.example/go-1");
});

it("keeps the conversation for places without signal, and takes nothing there that would be lost", async () => {
  await takeAlong("Setup"); // with at least one document, there is no message above the conversation
  await openFeed();
  await button("New Post").tap();
  // The label's parent is the element that gets disabled, so the locator steps up to it; and()
  // below then checks the state of that same element.
  const newPost = visible(page.getByText("New Post", { exact: true })).locator("xpath=..");
  await visible(page.locator("textarea")).fill("Written in the cellar");
  await loseSignal();
  await newPost.and(page.locator(":disabled")).waitFor();
  await button("Done").tap();
  await page.getByText("No Connectivity").waitFor();
  tablet.container.switches.noNetwork = false;
  await newPost.and(page.locator(":enabled")).waitFor();
  await button("Done").tap();
  await expect.poll(posts).toContain("Written in the cellar");

  // Opening the step anew without signal shows that the post comes from the device and not just
  // from the page's earlier state.
  await loseSignal();
  await tablet.takeStep(1, "Troubleshooting");
  await openFeed();
  expect(await posts()).toContain("Written in the cellar");
});

it("knows a post whose answer was lost, and gives back what never arrived", async () => {
  await openFeed();
  const text = visible(page.locator("textarea"));
  const write = async (content: string) => {
    await button("New Post").tap();
    await text.fill(content);
    await button("Done").tap();
  };
  // Assigning a new list, unlike push, also drops any mishap that is still waiting.
  org.switches.mishaps = [{ kind: "answer lost", on: "feedElementType" }];
  await write("Is anybody there?");
  await expect.poll(posts).toContain("Is anybody there?");
  // The post has reached the org although its answer was lost, so sending it again blindly would
  // make this count 2.
  expect((await posts()).filter((post) => post === "Is anybody there?")).toHaveLength(1);

  org.switches.mishaps = [{ kind: "cut", on: "feedElementType" }];
  await write("Please answer");
  await tablet.waitForNotice("Server Error");
  expect(await text.inputValue()).toBe("Please answer");
  await button("Cancel").tap();
  await text.waitFor({ state: "hidden" });
});

it.each([
  ["written", ["Is it"]],
  ["sent", ["Who knows this seal?", "And this valve?"]],
])("has what was being %s when the battery was empty", async (state, texts) => {
  await openFeed();
  const text = visible(page.locator("textarea"));
  for (const content of texts) {
    await button("New Post").tap();
    await text.fill(content);
    // A text that is merely written stays in the open form; the rest of the loop is for texts that
    // are sent.
    if (state === "written") continue;
    // The long delay keeps the posts undecided, so the device stops before it learns what became
    // of them.
    org.switches.delay = 60_000;
    org.switches.mishaps = [{ kind: "cut", on: "feedElementType" }];
    await button("Done").tap();
    await text.waitFor({ state: "hidden" });
  }
  const written = () =>
    page.evaluate(() => {
      const query = "SELECT value FROM ClientCache WHERE key LIKE 'DRAFT.POST.%'";
      return com.tarvonel.client.offline.sal.model.utils.execQuery({ query });
    });
  // Each text needs its draft in the database before the device stops: one row for "written", two
  // for "sent". Stopping earlier could overtake the write.
  await expect.poll(written).toHaveLength(texts.length);
  await tablet.stop();
  org.switches.delay = 0;
  await tablet.start();
  // The helpers read this variable at each call, so they follow the restarted device; the locator
  // in text still belongs to the old page.
  page = tablet.page;
  await tablet.waitUntilReady();
  await tablet.takeStep(1, "Troubleshooting");
  await openFeed();
  // New Post offers the drafts in the order of writing, and Cancel discards the one shown, so the
  // next round gets the next text and no draft remains.
  for (const content of texts) {
    await button("New Post").tap();
    await expect.poll(() => visible(page.locator("textarea")).inputValue()).toBe(content);
    await button("Cancel").tap();
  }
  await expect.poll(written).toEqual([]);
});

it("finds a product's documents by its name, also where orders show its number", async () => {
  await expect.poll(names).toContain("Pressure alarms");
  // The fragment reaches from the product search to its lookup column, so the replacement leaves
  // the columns of other searches alone.
  const shownBy = (field: string) =>
    `"SRCH_PRODUCT","ZAVAZ__Named_Search__r":{"ZAVAZ__Default_Lookup_Column__c":"${field}"`;
  // Emptying the documents table ensures that a name found after the reload has been fetched anew
  // and isn't a leftover.
  const queryArray = [
    "UPDATE Product2 SET ProductCode = '4711'",
    "DELETE FROM Product_Troubleshoot_Documents",
    `UPDATE SFPageLayout SET page_data = replace(page_data, '${shownBy("Name")}', '${shownBy("ProductCode")}')`,
    "DELETE FROM ClientCache WHERE key LIKE 'PURGE_ON_CONFIG_SYNC.%'",
  ];
  await page.evaluate(
    (queryArray) => com.tarvonel.client.offline.sal.model.utils.execQuery({ queryArray }),
    queryArray,
  );
  await page.reload();
  await tablet.waitUntilReady();
  await tablet.takeStep(1, "Troubleshooting");
  await expect.poll(names).toContain("Pressure alarms");
});
