/*
 * Taps through the files and the history of orders on one tablet that all the tests share, with an
 * org whose network and answers can be disturbed. The tests build on each other: the first leaves
 * two files fetched and one cancelled, and a later one deletes the fetched ones and relies on the
 * cancelled one not being there. They have to run in this order. Mishaps and switches stay set
 * until a test takes them back.
 */
import { expect, it } from "vitest";
import type { Org } from "#org/org";
import type { Device } from "./device.ts";
import { shareDevice } from "./shared-device.ts";

const ORDER = "a0W000000000001EAA";

let org: Org;
let tablet: Device;

// Org and tablet are set only when the shared device is ready, so they can be used within tests
// but not while the file loads.
shareDevice("tablet", (filled) => {
  ({ org, device: tablet } = filled);
});

function editOrder(): Promise<void> {
  // The id goes in as an argument, because the function runs in the page. The parameter is named
  // like the option, so that the shorthand below fits.
  return tablet.page.evaluate((KLOR_recordId) => {
    const states = KLOR.getClient().getServiceInstance("com.tarvonel.client.statemanager")!;
    states.pushState({ app: "dpxdelivery", view: "edit", options: { KLOR_processId: "WO_EDIT", KLOR_recordId } });
  }, ORDER);
}

/**
 * Matches any visible row that contains the text, so a name must not be part of another file's
 * name.
 */
const fileRow = (name: string) => tablet.page.locator(".dpx-attachment:visible", { hasText: name });

it("fetches the files that are tapped, also after a loss of the connection, and opens what is there", async () => {
  await tablet.showRecord(ORDER);
  const { switches } = tablet.container;
  org.switches.mishaps.push({ kind: "cut", on: "/Body" }); // so that no file arrives before the connection is lost
  await fileRow("manual.pdf").tap();
  await fileRow("plan A/B.pdf").tap();
  await fileRow("note.txt").tap();
  // Cancelled while it still waits, so it must not be fetched when the connection is back.
  await fileRow("plan A/B.pdf").getByText("Cancel").tap();
  // The network goes before the mishap is lifted. The other way round, a retry could get through
  // in between.
  switches.noNetwork = true;
  org.switches.mishaps.length = 0;
  await fileRow("manual.pdf").getByText("Retrying...").waitFor();
  // A file that is first tapped without a connection gives a notice, unlike those already under
  // way, which are tried again.
  await fileRow("clip.mp4").tap();
  await tablet.page.getByText("No connection. Try again later.").waitFor();
  await tablet.page.getByRole("button", { name: "OK" }).tap();
  switches.noNetwork = false;
  await fileRow("note.txt").getByRole("button", { name: "Options" }).waitFor();
  // The cancelled file still offers its download, though the others have arrived.
  expect(await fileRow("plan A/B.pdf").getByRole("button", { name: "Download" }).count()).toBe(1);
  await fileRow("manual.pdf").dblclick(); // as an unsteady finger does
  await fileRow("note.txt").tap();
  const opened = [/manual\.pdf$/, /note\.txt$/].map((name) => expect.stringMatching(name));
  // The list must match exactly, so the double tap may open the manual only once.
  await expect.poll(() => tablet.opened).toEqual(opened);
});

it("goes on showing the files while they can't be listed", async () => {
  const names = () => tablet.page.locator(".dpx-attachment-name:visible").allTextContents();
  // Opens the order only if no files are in view, so the test also runs without the one before it.
  if ((await names()).length === 0) await tablet.showRecord(ORDER);
  await expect.poll(names).toHaveLength(5);
  const shown = await names();
  await tablet.page.evaluate(async () => {
    const { execQuery } = com.tarvonel.client.offline.sal.model.utils;
    const sections = KLOR.toolkit.byType("dpx.delivery.attachmentdocumentsection") as {
      refreshData?(): Promise<void>;
    }[];
    // With its table renamed, the list of files can't be read. The name must be restored
    // afterwards, as the later tests need the files.
    await execQuery({ query: "ALTER TABLE SFAttachments RENAME TO Elsewhere" });
    await Promise.all(sections.map((section) => section.refreshData!()));
    await execQuery({ query: "ALTER TABLE Elsewhere RENAME TO SFAttachments" });
  });
  // The names have to stay as they were rather than give way to an empty list.
  expect(await names()).toEqual(shown);
});

/** Grants or withdraws the technician's right to delete files. */
function letDeleteFiles(deletable: boolean): Promise<void> {
  return tablet.page.evaluate(async (deletable) => {
    const { Cache, MetaData } = com.tarvonel.client.offline.sal.model.utils;
    const describe = await MetaData.describeObject({ objectName: "Attachment" });
    // Replaces the cached description by a copy that differs in this one right, so it holds until
    // the cache is written again.
    Cache.writeToJSCache("DescribeObject", "Attachment", { ...describe, deletable });
  }, deletable);
}

it("deletes the chosen files where the technician may, and leaves those that are not here", async () => {
  await editOrder();
  const { page } = tablet;
  await page.getByRole("button", { name: "Select" }).first().tap();
  // The third file was cancelled in the first test and isn't on the device, so it has to survive
  // the deletion.
  for (const name of ["manual.pdf", "note.txt", "plan A/B.pdf"]) await fileRow(name).tap();
  const remove = page.getByRole("toolbar").getByRole("button", { name: "Delete" }).first();
  await letDeleteFiles(false);
  // Without the right there must be a notice, and the choice has to remain for the second try
  // below.
  await remove.tap();
  await tablet.waitForNotice("Only the office can delete this.");
  await letDeleteFiles(true);
  await remove.tap();
  await page.getByText(/removed from WO-00001/).waitFor();
  await page.getByRole("alertdialog").getByRole("button", { name: "Delete" }).tap();
  await fileRow("manual.pdf").waitFor({ state: "detached" });
  expect(await page.locator(".dpx-attachment-name:visible").allTextContents()).toEqual([
    "plan A/B.pdf",
    "photo.JPG",
    "clip.mp4",
  ]);
  const deleted = await page.evaluate(() => {
    const query = "SELECT Id FROM ClientSyncLog WHERE operation = 'delete' ORDER BY Id";
    return com.tarvonel.client.offline.sal.model.utils.execQuery({ query });
  });
  // Just two deletions wait for the sync. One for the third file would remove it from the org.
  expect(deleted).toEqual([{ Id: "00P000000000002EAA" }, { Id: "00P000000000004EAA" }]);
});

it("says so when the device has no program for a file", async () => {
  const add = tablet.page.locator(".dpx-attachments:visible .dpx-add button").first();
  if (!(await add.isVisible())) await editOrder();
  // Attaches this test's own source, so the name below has to change if the file is renamed.
  tablet.container.switches.chosenFile = import.meta.filename;
  await add.tap();
  await fileRow("record-files.test.ts").tap();
  await tablet.waitForNotice("This device can't open the file.");
});

it("fetches an earlier order for the customer from the server, and opens it", async () => {
  await tablet.showRecord(ORDER);
  const { page } = tablet;
  const history = page.locator(".x-panel:visible", { hasText: "Account History" }).last();
  org.switches.mishaps.push({ kind: "broken", on: "Service_Order__c", times: 3 });
  await history.getByRole("button", { name: "Include Online" }).tap();
  await page.getByText("Online History search failed").waitFor();
  // Removes what is left of the three failures, in case the search gave up earlier, so that the
  // next one succeeds.
  org.switches.mishaps.length = 0;
  // The rows that were listed before the failed search must still be there.
  expect(await history.getByRole("row").count()).toBe(3);

  await history.getByRole("button", { name: "Include Online" }).tap();
  const ofMachine = page.locator(".x-panel:visible", { hasText: "Product History" }).last();
  await ofMachine.getByRole("button", { name: "Include Online" }).tap();
  // The second list has to offer the order before it is downloaded from the first, or the check
  // that its button disappears would prove nothing.
  await ofMachine.getByRole("button", { name: "Download" }).waitFor();
  await history
    .getByRole("row", { name: /WO-00090/ })
    .getByRole("button", { name: "Download" })
    .dblclick(); // as an unsteady finger does
  await history.getByRole("button", { name: "Download" }).waitFor({ state: "detached" });
  // The same order appears in both lists, so one download must settle both.
  await ofMachine.getByRole("button", { name: "Download" }).waitFor({ state: "detached" });
  await history.getByText("WO-00090").tap();
  await page.locator(".dpx-console-subtitle", { hasText: "WO-00090" }).waitFor();
});

it("looks for earlier orders of the customer that the order has now", async () => {
  await tablet.showRecord("a0W000000000005EAA");
  // Starting from none makes sure that the orders found later belong to the new customer.
  await tablet.page.getByRole("button", { name: "Account History (0)" }).waitFor();
  await tablet.editOrder("WO-00005", "Company", "001000000000001AAA");
  await tablet.sync();
  // Accepts one to nine orders, so the test doesn't depend on the exact number, but 0 fails.
  await tablet.page.getByRole("button", { name: /^Account History \([1-9]\)$/ }).waitFor();
});
