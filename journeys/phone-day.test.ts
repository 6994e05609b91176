/*
 * Takes a phone through a technician's working day in a real browser, once in English and once in
 * German. An order is opened, edited and signed without a network while the office changes the
 * same order, and the sync that follows has to settle the conflict in favour of the phone. The
 * office is then asked what it stores, and a colleague signs in on the same phone. The browser
 * serves both runs, whereas the org and the device are made anew in each. The helpers read the
 * module's page when they are called, so it must be set first.
 */
import type { Browser, Locator, Page } from "playwright-core";
import { afterAll, beforeAll, expect, it } from "vitest";
import { type Org, startOrg } from "#org/org";
import { signIn } from "#org/testing/visitor";
import { openBrowser } from "./browser.ts";
import { Device } from "./device.ts";

let browser: Browser;
let org: Org;
let phone: Device;
let page: Page;

beforeAll(async () => {
  browser = await openBrowser();
});
afterAll(() => browser.close());

const ENGLISH = {
  locale: "en-US",
  user: "tech@demo.example",
  colleague: "de@demo.example",
  words: ["Menu", "Save", "Done", "Tools", "Apply", "Sign Out"],
};
const GERMAN = {
  locale: "de-DE",
  user: "de@demo.example",
  colleague: "tech@demo.example",
  words: ["Menü", "Speichern", "Fertig", "Werkzeuge", "Anwenden", "Abmelden"],
};

const visible = (locator: Locator): Locator => locator.filter({ visible: true });
const button = (name: string | RegExp): Locator => visible(page.getByRole("button", { name, exact: true }));
/**
 * Takes the first match because a locator that finds several elements makes waitFor fail.
 */
const seen = (text: string | RegExp): Locator => visible(page.getByText(text, { exact: true })).first();
const title = (): Promise<string> => page.locator(".dpx-console-titlelabel").innerText();

/**
 * The names are anchored patterns with both languages in them, since exact has no effect on a
 * regular expression.
 */
async function takeStep(name: RegExp): Promise<void> {
  await visible(page.locator(".ui-klor-contextmenu")).tap();
  await button(name).tap();
}

it.each([
  ["in English", ENGLISH],
  ["in German", GERMAN],
])(
  "leads through a day with one hand, up to the next technician, %s",
  async (_, { locale, user, colleague, words }) => {
    // The words are taken by position, so both lists must keep the same order: the second is Save
    // in one and Speichern in the other.
    const [menu, save, done, tools, apply, signOut] = words as [string, string, string, string, string, string];
    org = await startOrg();
    // This has to come before the phone signs in, so that its first load already finds the
    // appointment moved. The tap below then takes the first matching bar in German and the third
    // (index 2) in English.
    if (user === GERMAN.user) org.happen("an appointment goes to a colleague");
    phone = new Device(browser, "phone", org.address, locale);
    await phone.start();
    ({ page } = phone);
    await phone.signIn(user);
    await phone.waitUntilReady();

    await page
      .locator(".calendar-view:nth-child(2) .event-bar")
      .filter({ hasText: "Northfield Dairy" })
      .nth(user === GERMAN.user ? 0 : 2)
      .tap();
    await expect.poll(title).toBe("WO-00003");
    // From here to the end of the signature the phone works without a network, so the edit waits
    // on the device.
    await phone.setNetwork(false);
    await takeStep(/^(Edit work order|Arbeitsauftrag bearbeiten)$/);
    const city = visible(page.getByLabel(/^(City|Ort)$/).and(page.locator("input, textarea")));
    await city.tap(); // waits until the page accepts taps
    await city.fill("Plön");
    await visible(page.getByRole("combobox", { name: /^(Priority|Dringlichkeit|Priorität)$/ })).tap();
    await visible(page.getByRole("option", { name: /^(High|Hoch)$/ })).tap();
    await button(save).tap();
    await seen("Plön").waitFor();
    await takeStep(/^(Service report|Servicebericht)$/);
    await page.setViewportSize({ width: 844, height: 390 }); // the application turns the phone like this
    await button(/^(Customer signature|Unterschrift des Kunden)$/).tap();
    // The stroke runs from an eighth of the width at half height to the middle at a quarter of the
    // height. In a box of 800 by 200 that is from (100, 100) to (400, 50), with five moves on the
    // way.
    const { x, y, width, height } = (await page.getByRole("img", { name: "Signature" }).boundingBox())!;
    await page.mouse.move(x + width / 8, y + height / 2); // not in the same place as the last tap
    await page.mouse.down();
    await page.mouse.move(x + width / 2, y + height / 4, { steps: 5 });
    await page.mouse.up();
    await page.getByRole("dialog").getByRole("button", { name: save }).tap();
    await button(done).tap();
    await expect.poll(title).toBe("WO-00003");
    await page.setViewportSize({ width: 390, height: 844 });

    // The office must change the order before the network is back: the phone's edit hasn't been
    // sent yet, so the sync meets two versions.
    org.happen("somebody else changes WO-00003");
    await phone.setNetwork(true);
    await button(menu).tap();
    await button(tools).tap();
    await button(/^Sync.Status/).tap();
    await button(/^(Sync Data|Daten abgleichen)$/).tap();
    await page.getByRole("alertdialog").getByRole("button").tap();
    await visible(page.locator(".x-row-body")).first().tap(); // the list of conflicts has opened by itself
    await page.getByLabel(/^(Keep My Changes|Meine Änderungen behalten)$/).tap();
    await button(apply).tap();
    // Going back has to wait until the choice is taken and the button is gone.
    await button(apply).waitFor({ state: "hidden" });
    await phone.pressBack();
    // The first sync found the conflict; this second one sends the values that were kept.
    await button(/^(Sync Data|Daten abgleichen)$/).tap();
    const query = "SELECT ZAVAZ__City__c, ZAVAZ__Priority__c FROM ZAVAZ__Service_Order__c WHERE Name = 'WO-00003'";
    const office = await signIn(org);
    // Polls because the upload may still be running. The office stores "High" in the German run
    // too, though "Hoch" was tapped there: the label is translated, the value isn't.
    await expect
      .poll(() => office.query(query))
      .toEqual([expect.objectContaining({ ZAVAZ__City__c: "Plön", ZAVAZ__Priority__c: "High" })]);

    await phone.pressBack();
    await button(signOut).tap();
    // The question's button has the same name as the one that led to it, so the search is limited
    // to the dialog.
    await page.getByRole("alertdialog").getByRole("button", { name: signOut }).tap();
    await phone.signIn(colleague);
    await phone.waitUntilReady();
    await page.locator(".calendar-view:nth-child(2) .event-bar").first().waitFor();
    await phone.throwAway();
    await org.stop();
  },
  240_000,
);
