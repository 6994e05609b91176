/*
 * Tests how a phone finds records and handles files in a work order, and whether the office ends
 * up with the same. One test fills a field by search and by barcode without a network, another
 * takes pictures through failed downloads, adding, sharing and deletion, and the last gives a
 * picture to a new order. Switches on the phone's container and on the org set the network, the
 * scanned text, the chosen file and the failures, so each must be set before the tap that depends
 * on it. After a sync, queries to the org check the result.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Locator, Page } from "playwright-core";
import { expect, it } from "vitest";
import type { Org } from "#org/org";
import { signIn } from "#org/testing/visitor";
import type { Device } from "./device.ts";
import { shareDevice } from "./shared-device.ts";

let org: Org;
let phone: Device;
let page: Page;

shareDevice("phone", (filled) => {
  ({ org, device: phone } = filled);
  ({ page } = phone);
});

const button = (name: string | RegExp): Locator =>
  page.getByRole("button", { name, exact: true }).filter({ visible: true });
const row = (name: string): Locator => page.locator(".klor-list .x-row:visible", { hasText: name });
/**
 * Reads the list as it stands, without waiting, so callers poll it until it settles.
 */
const names = () => page.locator(".klor-list .x-row-name:visible").allTextContents();
const field = (name: string): Locator => page.getByLabel(name, { exact: true }).filter({ visible: true });

async function atOrg(query: string): Promise<object[]> {
  const office = await signIn(org);
  // The query is encoded because it holds spaces, quotes and equals signs, which can't stand in an
  // address as they are.
  const { body } = await office.get<{ records: object[] }>(`/services/data/v35.0/query?q=${encodeURIComponent(query)}`);
  return body.records;
}

it("fills a field with the record that was found by its name or its barcode, in a cellar", async () => {
  const { switches } = phone.container;
  switches.noNetwork = true;
  await phone.takeStep(1, "Edit work order");
  await field("Contact").tap();
  await page.getByText("Find Contact").waitFor();
  await expect.poll(names).toEqual(["Anna Brandt", "Ben Carlsen", "Clara Dietz"]);
  // The letters come from the middle of a surname, so the search has to look inside names and not
  // just at their beginning.
  await field("Search").pressSequentially("iet");
  await expect.poll(names).toEqual(["Clara Dietz"]);
  await phone.pressBack();
  // Leaving the search without a choice keeps the contact that was there.
  await expect.poll(() => field("Contact").inputValue()).toBe("Anna Brandt");

  await field("Contact").tap();
  switches.scannedText = "Carlsen";
  await field("Search").waitFor();
  await button("Scan").tap();
  await expect.poll(names).toEqual(["Ben Carlsen"]);
  await row("Ben Carlsen").locator(".x-disclosure").tap();
  await expect.poll(() => field("Contact").inputValue()).toBe("Ben Carlsen");
  await button("Save").tap();
  await page.getByText("Edit work order").waitFor({ state: "hidden" });

  switches.noNetwork = false;
  await phone.sync();
  const query = "SELECT ZAVAZ__Contact__c FROM ZAVAZ__Service_Order__c WHERE Name = 'WO-00001'";
  // The office stores the id of the contact, not the name shown in the field.
  expect(await atOrg(query)).toMatchObject([{ ZAVAZ__Contact__c: "003000000000002AAA" }]);
});

/** Expands the list of files by a tap on its heading. */
async function showFiles(count: number): Promise<void> {
  await page.getByText(`Attachments (${count})`).tap();
}

it("fetches, takes, shares and deletes the pictures of a work order", async () => {
  const { container, opened } = phone;
  const { switches } = container;
  await phone.takeStep(1, "Edit work order");
  await showFiles(5);
  switches.noNetwork = true;
  await button("Attached Images/Video (2)").tap();
  await row("photo.JPG").locator(".dpx-attachment-icon-inactive").first().waitFor();
  await expect.poll(() => row("photo.JPG").locator(".x-row-name").getAttribute("class")).toMatch(/inactive/);
  await row("photo.JPG").tap();
  await page.getByText("No connection. Try again later.").waitFor();
  await button("OK").tap();
  switches.noNetwork = false;
  // The entry becomes active by itself once the network is back, without another tap.
  await expect.poll(() => row("photo.JPG").locator(".x-row-name").getAttribute("class")).not.toMatch(/inactive/);

  org.switches.mishaps.push({ kind: "broken", on: "/Body" });
  await row("photo.JPG").tap();
  await row("clip.mp4").tap();
  // The second file has to wait while the phone is still trying to fetch the first.
  await row("clip.mp4").getByText("Queued").waitFor();
  const folder = mkdtempSync(join(tmpdir(), "camera-"));
  // Nothing is ever written under this name, so adding it must fail with a message.
  switches.chosenFile = join(folder, "lost.jpg");
  await button("Actions").tap();
  await button("Add").tap();
  await page.getByText("The file could not be added.").waitFor();
  switches.chosenFile = join(folder, "cellar.jpg");
  writeFileSync(switches.chosenFile, "photo");
  await button("Actions").tap();
  await button("Add").tap();
  await expect.poll(names).toEqual(["cellar.jpg", "photo.JPG", "clip.mp4"]);
  // The camera's folder goes before the sync, yet the picture reaches the office below, so the
  // application must have kept a copy of its own.
  rmSync(folder, { recursive: true });

  await row("photo.JPG").getByText("Error").waitFor({ timeout: 60_000 });
  // Empties the list in place, so the org, which holds the same array, stops breaking the
  // downloads.
  org.switches.mishaps.length = 0;
  await row("photo.JPG").tap();
  await page.getByText("Unable to download this item.").waitFor();
  await button("Retry").tap();
  const picture = row("photo.JPG").locator("img");
  // An image that can't be decoded has a natural width of 0, so this proves a real picture and not
  // just an element.
  await expect.poll(() => picture.evaluate((image: HTMLImageElement) => image.naturalWidth)).toBeGreaterThan(0);
  await row("photo.JPG").tap();
  await expect.poll(() => opened).toEqual([expect.stringMatching(/photo\.JPG$/)]);

  await button("Actions").tap();
  await button("Select").tap();
  await row("photo.JPG").tap();
  await button("Share").tap();
  // Opening the picture made the first entry; sharing it adds the second.
  await expect.poll(() => opened.length).toBe(2);
  await button("Actions").tap();
  await button("Select").tap();
  await row("photo.JPG").tap();
  await button("Delete").tap();
  await page.getByText(/removed from WO-00001/).waitFor();
  await page.getByRole("alertdialog").getByRole("button", { name: "Delete" }).tap();
  await expect.poll(names).toEqual(["cellar.jpg", "clip.mp4"]);
  await phone.sync();
  const query = "SELECT Name FROM Attachment WHERE ParentId = 'a0W000000000001EAA'";
  // Sorted because the query sets no order. Capitals come before small letters, so "Driver's
  // note.txt" stands first.
  const namesAtOrg = async () => (await atOrg(query)).map((file) => (file as { Name: string }).Name).sort();
  await expect.poll(namesAtOrg).toEqual(["Driver's note.txt", "cellar.jpg", "clip.mp4", "manual.pdf", "plan A/B.pdf"]);
});

it("gives a picture to the order that is being made, and not to the one that it comes from", async () => {
  await phone.takeStep(1, "Follow-up order");
  // The new order starts without files, although the one it comes from has some.
  await showFiles(0);
  await button("Attached Images/Video (0)").tap();
  const folder = mkdtempSync(join(tmpdir(), "camera-"));
  phone.container.switches.chosenFile = join(folder, "leak.jpg");
  writeFileSync(phone.container.switches.chosenFile, "photo");
  await button("Actions").tap();
  await button("Add").tap();
  await expect.poll(names).toEqual(["leak.jpg"]);
  rmSync(folder, { recursive: true });
  await button("Menu").tap();
  await button("Calendar").tap();
  const question = page.getByText("You have unsaved changes."); // the picture would be lost with the order
  await question.waitFor();
  await button("Continue Editing").tap();
  await question.waitFor({ state: "detached" });
  await phone.pressBack();
  await button("Attached Images/Video (1)").waitFor();
  // The picture was added before the order was stored, so it can only get its final parent once
  // the office has given the order an id.
  await button("Save").tap();
  await button("Summary").waitFor();

  const follower = "SELECT Id FROM ZAVAZ__Service_Order__c ORDER BY CreatedDate DESC LIMIT 1";
  await phone.sync();
  const [order] = (await atOrg(follower)) as { Id: string }[];
  // Makes sure that the newest order really is the new one; otherwise the check below could pass
  // with the picture on the old order.
  expect(order!.Id).not.toBe("a0W000000000001EAA");
  const parent = () => atOrg("SELECT ParentId FROM Attachment WHERE Name = 'leak.jpg'");
  // Polls because the file can arrive at the office later than the order.
  await expect.poll(parent).toMatchObject([{ ParentId: order!.Id }]);
});
