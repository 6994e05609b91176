// takes a minute or more
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import type { Browser, Locator } from "playwright-core";
import { afterAll, afterEach, beforeAll, beforeEach, expect, it } from "vitest";
import type { DocumentUtils } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxopdocdeliveryutils";
import { type Org, startOrg } from "#org/org";
import { textOfPages } from "../platform/testing/pdf-pages.ts";
import { openBrowser } from "./browser.ts";
import { Device, type Requests } from "./device.ts";
import { reportsAt } from "./reports.ts";

/**
 * One browser serves the whole file, while org and device are new for each test. The device is
 * made by `openReport`, not by a hook, so a test has to call that before it uses the helpers
 * below, which read these variables when they are called.
 */
let browser: Browser;
let org: Org;
let device: Device;
beforeAll(async () => {
  browser = await openBrowser();
});
afterAll(() => browser.close());
beforeEach(async () => {
  org = await startOrg();
});
// The device goes first, while the org that it was started with is still running.
afterEach(async () => {
  await device.throwAway();
  await org.stop();
});

/**
 * Hidden buttons of the same name are left out, so a match is one that a person could tap.
 * Playwright refuses to act on several matches, which is why some calls add `last()`.
 */
const button = (name: string): Locator =>
  device.page.getByRole("button", { name, exact: true }).filter({ visible: true });
/**
 * Matches the beginning of an id, so the id may go on after the name. No other id in the page may
 * begin with the same name, or Playwright finds two places and stops.
 */
const place = (name: string): Locator => device.page.locator(`[id^="${name}"]`);
const pad = (): Locator => device.page.getByRole("img", { name: "Signature" });
const file = (name: string | RegExp): Locator => device.page.getByText(name, { exact: true }).filter({ visible: true });

/**
 * Goes from a new device to the open report of the first order. The order of the steps matters:
 * the step can be taken once the device is signed in and ready, and the heading shows that the
 * document has been drawn.
 */
async function openReport(form: "tablet" | "laptop"): Promise<void> {
  device = new Device(browser, form, org.address);
  await device.start();
  await device.signIn();
  await device.waitUntilReady();
  await device.takeStep(1, "Service report");
  await device.page.getByRole("heading", { name: "Service report WO-00001" }).waitFor();
}

/** Signs, and checks that nothing below moves: the next person may be about to tap there. */
async function sign(name: string): Promise<void> {
  // The height is taken before the pad opens, while the place still shows its invitation to sign.
  const { height } = (await place(name).boundingBox())!;
  await draw(name);
  // The picture is what could make the place grow, so measuring before it is there would compare
  // the old height with itself.
  await place(name).locator("img").waitFor();
  expect((await place(name).boundingBox())!.height).toBe(height);
}

/** Makes the logo very wide: the office may have used a photo of any size. */
function becomeLarge(picture: SVGElement | HTMLElement): Promise<void> {
  const logo = picture as HTMLImageElement;
  logo.src = "data:image/svg+xml,<svg xmlns='http://www.w3.org/2000/svg' width='3000' height='50'/>";
  // Resolves once the new picture is loaded. Without this, a test could measure the page while it
  // still has the size that the old logo gave it.
  return logo.decode();
}

/** Adds a fixed header, as templates have that were made for a page of their own. */
function fixHeader(paper: SVGElement | HTMLElement): void {
  // Three lines of text at the upper edge, over the full width and above other content: enough to
  // cover buttons there if the document could reach beyond its own area.
  const header = '<div style="position: fixed; inset: 0 0 auto; z-index: 9">Northfield<br>Service<br>Report</div>';
  paper.insertAdjacentHTML("afterbegin", header);
}

/** Adds a field for remarks, as some offices do. */
async function askForRemarks(): Promise<void> {
  // This function runs inside the page, so it can use the page's globals but no variables of this
  // test. It looks up where the template is stored, reads it, and writes it back with the field at
  // its end.
  await device.page.evaluate(async () => {
    const { Facade } = KLOR.Package("com.tarvonel.client.offline.sal.model.nativeservice") as unknown as Requests;
    const query = "SELECT file_path FROM SFAttachments WHERE name = 'WO_REPORT.html'";
    const [row] = await com.tarvonel.client.offline.sal.model.utils.execQuery({ query });
    const file = String(row!["file_path"]);
    const { data } = await Facade.createFileRequest().execute({ operation: "READ", file });
    const asking = `${data}<textarea aria-label="Remarks"></textarea>`;
    await Facade.createFileRequest().execute({ operation: "WRITE", file, data: asking });
  });
  // The document on the screen was opened before the template changed, so it is closed and opened
  // again to get the field.
  await button("Cancel").tap();
  await device.takeStep(1, "Service report");
}

/** Signs with a finger that goes beyond the edge. The first tap is a double tap, which must not sign twice. */
async function draw(name: string): Promise<void> {
  await place(name).getByText("(tap to sign)").dblclick();
  await stroke();
}

/**
 * Needs a pad that is open or about to open, since `boundingBox` waits for it, and closes it at
 * the end. On a pad of 400 by 200 at (0, 0), the line starts at (100, 100), leaves the pad at the
 * top for (200, -50), and ends inside at (300, 150).
 */
async function stroke(): Promise<void> {
  const { page } = device;
  const { x, y, width, height } = (await pad().boundingBox())!;
  await page.mouse.move(x + width / 4, y + height / 2);
  await page.mouse.down();
  // The five steps give the page moves in between, as a finger does, instead of one jump to a
  // point outside the pad.
  await page.mouse.move(x + width / 2, y - height / 4, { steps: 5 });
  await page.mouse.move(x + (3 * width) / 4, y + (3 * height) / 4, { steps: 5 });
  await page.mouse.up();
  await closePad();
}

/** Turns on the dark mode that some people force on all sites. */
async function darkenPages(): Promise<void> {
  const { page } = device;
  await page.emulateMedia({ colorScheme: "dark" });
  // The colour scheme above is a mere preference that a page may ignore. Forcing dark colours on
  // it takes a command of Chromium's own protocol, so this works in no other kind of browser.
  const screen = await page.context().newCDPSession(page);
  await screen.send("Emulation.setAutoDarkModeOverride", { enabled: true });
}

/** Takes pictures until two are the same: a page that has just opened, or gets other colours, may still be changing. */
async function pictureOfHeading(): Promise<Buffer> {
  const heading = device.page.getByRole("heading", { name: "Service report WO-00001" });
  const [first, second] = [await heading.screenshot(), await heading.screenshot()];
  // Compares the image files byte by byte and starts over if they differ. There is no limit of its
  // own: a heading that keeps changing ends with the timeout of the test.
  return first.equals(second) ? second : pictureOfHeading();
}

/** Keeps the device from storing files until `free` is called on the page. */
function keepBusy(): Promise<void> {
  return device.page.evaluate(() => {
    const { Facade } = KLOR.Package("com.tarvonel.client.offline.sal.model.nativeservice") as unknown as Requests;
    const create = Facade.createFileRequest;
    // Hands the function that resolves the promise to the page as a global, so that a later
    // `evaluate("free()")` can reach it.
    const isFree = new Promise<void>((free) => Object.assign(globalThis, { free }));
    const execute: ReturnType<typeof create>["execute"] = (ask) => isFree.then(() => create().execute(ask)) as never;
    Object.assign(Facade, { createFileRequest: () => ({ execute }) });
  });
}

/** Has somebody sign for another module, whose screen shows no document. Resolves with the path of the picture. */
async function signElsewhere(): Promise<string | undefined> {
  // Not awaited here: the call in the page ends when somebody has signed, and that happens in
  // `stroke` below. Waiting at this point would block the test for good.
  const signed = device.page.evaluate(async () => {
    const { Utils } = KLOR.Package("com.tarvonel.client.offline.sal.model.dpxopdocdeliveryutils") as unknown as {
      Utils: typeof DocumentUtils;
    };
    const place = {
      recordId: "a0W000000000001EAA",
      processId: "VISIT",
      uniqueName: "Guard",
      imgHeight: "",
      imgWidth: "",
    };
    return (await new Utils().captureHtmlSignature(place)).path;
  });
  await stroke();
  return signed;
}

/**
 * Looks inside the dialog, because the document behind it has a "Done" button too, and that one
 * would finish the report.
 */
async function closePad(): Promise<void> {
  await device.page.getByRole("dialog").getByRole("button", { name: "Done" }).tap();
}

/** The files of the signatures, found in the way that another program would. */
function signaturesIn(report: string): string[] {
  // Pictures that are embedded as `data:` addresses have no file of their own and are skipped.
  const addresses = [...readFileSync(report, "utf8").matchAll(/<img[^>]* src="(?!data:)([^"]*)"/g)];
  // Addresses are relative to the folder of the report. The ".." takes off its file name:
  // "/a/report.html" and "b\\c.png" give "/a/b/c.png".
  return addresses.map(([, address]) => join(report, "..", address!.replaceAll("\\", "/")));
}

/**
 * The pages are joined first, so it doesn't matter on which page a part ends up.
 */
function expectReport(pdf: Buffer): void {
  const text = textOfPages(pdf).join("\n");
  for (const part of [
    "Northfield Dairy",
    "Repair work",
    "Dosing Pump P-4",
    "480.00",
    "So far: about 530.00 EUR",
    "Hose set",
  ]) {
    expect(text).toContain(part);
  }
  expect(text.match(/Seal Kit SK-1/g)).toHaveLength(2);
  expect(text).not.toContain("tap to sign");
  // Latin-1 turns each byte into one character, so the binary parts of the PDF do no harm to the
  // search. The count may exceed three, as a PDF keeps the transparency of a picture as a picture
  // of its own.
  const pictures = pdf.toString("latin1").match(/\/Subtype \/Image/g);
  expect(pictures?.length).toBeGreaterThanOrEqual(3); // the logo and two signatures
}

it("has a customer sign on a tablet, and brings the report to the order as a PDF", async () => {
  await openReport("tablet");
  const { page } = device;
  // Taken before any colours are forced, as the measure for the two comparisons that follow.
  const onPaper = await pictureOfHeading();
  await darkenPages();
  expect(onPaper.equals(await pictureOfHeading())).toBe(true); // the text has to stay black, too
  await page.emulateMedia({ forcedColors: "active" });
  expect(onPaper.equals(await pictureOfHeading())).toBe(true);
  await page.locator("#document_page img").first().evaluate(becomeLarge);
  // The logo is now 3000 pixels wide, but the page has to keep its width and shrink the picture
  // instead.
  expect((await page.locator("#document_page").boundingBox())!.width).toBeLessThan(800);
  expect(await button("Done").isDisabled()).toBe(true);
  // Playwright would wait for a disabled button to become enabled, so the tap is forced. The page
  // has to answer it by naming the signature that is missing.
  await button("Done").tap({ force: true });
  await file("Still missing: Customer signature").waitFor();
  await sign("Customer");
  await sign("Technician");
  await button("Done").dblclick();
  await page.getByText("In Progress", { exact: true }).filter({ visible: true }).waitFor();
  await file("Service Report").tap(); // there is only one in spite of the double tap
  await expect.poll(() => device.opened).toHaveLength(1);
  // The stored report must point to two signature files that exist on the disk.
  expect(signaturesIn(device.opened[0]!).map(existsSync)).toEqual([true, true]);

  await button("Tools").last().tap();
  await page.getByText("1 Report(s) queued").waitFor();
  const steps = ["sobjects/Attachment", "SUBMIT_DOCUMENT", "GENERATE_PDF"];
  // Each of the three steps loses its answer once: the org has done the work, but the device
  // doesn't know and has to ask again.
  const lost = steps.map((on) => ({ kind: "answer lost", on, times: 1 }) as const);
  org.switches.mishaps = [...lost, { kind: "cut", on: "GENERATE_PDF" }];
  // The list starts with four mishaps and shrinks as they happen. The loop ends when one is left,
  // the cut, which has no number of times and so keeps the report in the queue for the checks
  // below.
  while (org.switches.mishaps.length > 1) await device.sync();
  await page.locator("#resetAppButton:enabled").tap(); // the order itself has been sent
  await page.getByText("1 record has changes that were never sent").waitFor();
  // The cut has to go before the next sync, or the queue could not become empty.
  org.switches.mishaps = [];
  await button("No").tap();
  await button("Process Now").tap();
  await button("Start Sync").tap();
  await page.getByText("0 Report(s) queued").waitFor();
  const reports = await reportsAt(org);
  // Repeating the steps whose answers were lost must not leave a second report at the org.
  expect(reports).toHaveLength(1);
  expectReport(reports[0]!);
});

it("keeps a document open until it is signed and stored", async () => {
  await openReport("tablet");
  const { page } = device;
  await place("Customer").getByText("(tap to sign)").tap();
  await pad().waitFor();
  // With the pad open, the back key closes the pad and nothing else.
  await device.pressBack();
  await pad().waitFor({ state: "detached" }); // the document stays open
  await sign("Customer");
  // Tapping a signature opens the pad again, and closing that without a stroke takes the signature
  // away. "Done" is therefore disabled again until the customer signs anew.
  await place("Customer").locator("img").tap();
  await closePad(); // without a new signature
  await place("Customer").getByText("(tap to sign)").waitFor();
  expect(await button("Done").isDisabled()).toBe(true);
  await sign("Customer");

  const rename = (from: string, to: string) =>
    page.evaluate(
      (query) => com.tarvonel.client.offline.sal.model.utils.execQuery({ query }),
      `ALTER TABLE ${from} RENAME TO ${to}`,
    );
  // Without its table, the device can't store the report, so "Done" has to tell so and keep the
  // document and its signature. The table gets its name back before the second attempt.
  await rename("QuillsheetHTML", "Elsewhere");
  await button("Done").tap();
  await page.getByText("could not be stored").waitFor();
  await button("OK").tap();
  await rename("Elsewhere", "QuillsheetHTML");
  await keepBusy();
  // `sign` would wait for the picture, which can't appear before `free` is called, so this draws
  // without waiting for it.
  await draw("Technician"); // there is still room for this signature
  await pad().waitFor({ state: "detached" });
  await page.locator(".opdoc-view > .x-mask").waitFor(); // otherwise "Done" could finish the report without it
  await page.evaluate("free()");
  await place("Technician").locator("img").waitFor();
  await button("Done").tap();
  await file("Service Report").waitFor();
  expect(await signElsewhere()).toContain("Guard");
});

it("has nobody sign or type twice because of the back key or an empty battery, unless the text has changed", async () => {
  await openReport("tablet");
  await askForRemarks();
  const remarks = () => device.page.getByLabel("Remarks");
  await remarks().fill("Two seals");
  await device.pressBack();
  await button("Continue Editing").tap();
  await sign("Customer");
  await device.pressBack();
  await button("Stay").tap();
  // Stands for the empty battery: the device stops while the document is open and has one
  // signature.
  await device.stop();

  await device.start();
  await device.waitUntilReady();
  await device.takeStep(1, "Service report");
  await place("Customer").locator("img").waitFor();
  expect(await button("Done").isEnabled()).toBe(true);
  await remarks().pressSequentially(" are missing");
  // Waits until the typed text has reached the stored drafts, since the device is stopped right
  // after this.
  await expect.poll(() => device.readDrafts()).toContain("Two seals are missing");
  await device.stop();

  await device.start();
  await device.waitUntilReady();
  await device.takeStep(1, "Service report");
  await place("Customer").locator("img").waitFor();
  expect(await remarks().inputValue()).toBe("Two seals are missing");
  // Another customer changes the text of the document. What was signed is no longer what is shown,
  // so the signature has to go, while the remarks stay.
  await device.editOrder("WO-00001", "Company", "001000000000002AAA");
  await device.takeStep(1, "Service report");
  await file("Customer: Harbour Clinic").waitFor();
  await place("Customer").getByText("(tap to sign)").waitFor();
  expect(await button("Done").isDisabled()).toBe(true);
  await expect.poll(() => remarks().inputValue()).toBe("Two seals are missing");

  await sign("Customer");
  await device.showRecord("a0W000000000003EAA"); // a notice of the sync opens records like this
  await file("WO-00003").first().waitFor();
  await button("Tools").last().tap();
  await button("Discard Signatures").tap();
  await button("Sync Data Now").waitFor();
  // The signature was discarded on the way out, so it must not come back from a draft when the
  // document is opened again.
  await device.takeStep(1, "Service report");
  await place("Customer").getByText("(tap to sign)").waitFor();
  await expect.poll(() => device.page.locator(".opdoc-view > .x-mask").count()).toBe(0); // the document stays
  expect(await button("Done").isDisabled()).toBe(true);
});

it("says why nobody can finish a report, where signatures are off or the office wants drafts", async () => {
  await openReport("tablet");
  const { page } = device;
  for (const [parameter, value, reason] of [
    ["allow-draft", true, "This device can't make drafts"],
    ["allow-signatures", false, "signatures are switched off"],
  ] as const) {
    await page.evaluate(({ parameter, value }) => KLOR.getClient().addApplicationParameter(parameter, value), {
      parameter,
      value,
    });
    await device.takeStep(1, "Service report");
    // The value is true in the draft case alone. There the reason appears after "Finalize", while
    // switched-off signatures are told as soon as the document is asked for.
    if (value) await button("Finalize").tap();
    await page.getByText(reason).waitFor();
    await button("OK").tap();
    // Takes back the first setting, so that the second round meets switched-off signatures and not
    // the drafts again.
    await page.evaluate(() => KLOR.getClient().addApplicationParameter("allow-draft", false));
  }
});

it("opens a document again that another one has pushed aside, with what was typed there", async () => {
  await openReport("tablet");
  await askForRemarks();
  const { page } = device;
  await page.getByLabel("Remarks").fill("Two seals");
  const heading = (order: string) => page.getByRole("heading", { name: `Service report ${order}` });
  await device.takeStep(3, "Service report"); // a notice of the sync opens records like this
  await heading("WO-00003").waitFor();
  await page.locator("#document_page").evaluate(fixHeader);
  // Playwright taps a button only where nothing else would catch the tap, so this fails if the
  // fixed header of the document covers "Cancel".
  await button("Cancel").tap();
  await file("WO-00003").first().waitFor();
  await device.pressBack();
  await heading("WO-00001").waitFor();
  await expect.poll(() => page.getByLabel("Remarks").inputValue()).toBe("Two seals");
  await device.pressBack();
  await button("Discard Changes").tap();
  await file("WO-00001").first().waitFor();
});

it("makes the PDF itself on a laptop, shows it, and takes it to the org like any file", async () => {
  await openReport("laptop");
  const { opened } = device;
  await sign("Customer");
  await button("Done").click();
  // Here the device opens a finished PDF, whereas the tablet opens a page with its signatures in
  // separate files.
  await expect.poll(() => opened).toEqual([expect.stringMatching(/WO_REPORT.*\.pdf$/)]);
  const pdf = readFileSync(opened[0]!); // read it now, since the upload moves the file
  const text = textOfPages(pdf).join("\n");
  expect(text).toContain("So far: about 530.00 EUR");
  expect(text).not.toContain("tap to sign");
  await file(/^WO_REPORT/).waitFor();

  await device.sync();
  await expect.poll(async () => (await reportsAt(org)).length).toBe(1);
  // The org has to hold the same bytes that the technician was shown, not a PDF made anew.
  expect((await reportsAt(org))[0]).toEqual(pdf);
});
