/*
 * Takes the explorer through a day's work by finger, mouse and keyboard, then asks the org for the
 * records that should have arrived. The keyboard run has the explorer on a page of its own, the
 * other two open it from a work order's step. Both openers return a body Locator, so the same
 * helpers and steps serve the three runs. The steps build on each other: the serial number typed
 * early finds the machine in the org at the end.
 */
import type { Locator, Page } from "playwright-core";
import { it } from "vitest";
import { signIn } from "#org/testing/visitor";
import { FilledDevice } from "./filled-device.ts";

/**
 * The keyboard acts on whatever holds the focus, so the target is focused before Enter is pressed
 * on its page.
 */
const hands = {
  finger: (target: Locator) => target.tap(),
  mouse: (target: Locator) => target.click(),
  keyboard: async (target: Locator) => {
    await target.focus();
    await target.page().keyboard.press("Enter");
  },
};

async function openInWindow({ device }: FilledDevice): Promise<Locator> {
  await device.takeStep(1, "Open tree view");
  return device.explorer.locator("body");
}

async function openAlone({ device }: FilledDevice): Promise<Locator> {
  await device.openOwnExplorer();
  return device.page.locator("body");
}

async function syncAlone(page: Page): Promise<void> {
  await page.getByRole("button", { name: "Menu" }).click();
  await page.getByRole("menuitem", { name: "Sync Data" }).click();
}

it.concurrent.for([
  { hand: "finger", form: "tablet", isAlone: false },
  { hand: "mouse", form: "laptop", isAlone: false },
  { hand: "keyboard", form: "laptop", isAlone: true },
] as const)(
  "leads through the explorer by $hand on a $form, alone: $isAlone",
  async ({ hand, form, isAlone }, { expect }) => {
    const filled = await FilledDevice.start(form);
    const { device, org } = filled;
    const press = hands[hand];
    const explorer = await (isAlone ? openAlone(filled) : openInWindow(filled));
    const node = (name: string) => explorer.getByRole("treeitem", { name, exact: true });
    const button = (name: string) => explorer.getByRole("button", { name, exact: true }).filter({ visible: true });
    // The label may also match something that isn't an input or isn't visible, and inputValue
    // needs a single input.
    const field = (name: string) => explorer.getByLabel(name, { exact: true }).and(explorer.locator("input:visible"));
    const act = async (action: string) => {
      await press(button("Actions"));
      await press(explorer.getByRole("menuitem", { name: action, exact: true }));
    };
    // Tab leaves the field and so ends the edit; fill alone would keep the focus there.
    const type = async (name: string, text: string) => {
      await field(name).focus();
      await field(name).fill(text);
      await device.page.keyboard.press("Tab");
    };

    // Here no work order's checkbox reveals the machine, so ArrowRight opens the plant's node
    // first. The reload below starts a fresh page, so this has to run again after it.
    const chooseAlone = async () => {
      await node("Northfield Plant").focus();
      await device.page.keyboard.press("ArrowRight");
      await press(node("FM-20 No. 1002"));
    };

    if (isAlone) await chooseAlone();
    else {
      await press(explorer.getByRole("checkbox", { name: "WO-00001" })); // shows only the order's machines
      await press(node("FM-20 No. 1002"));
    }
    await expect.poll(() => field("Name").inputValue()).toBe("FM-20 No. 1002");
    await type("Serial Lot Number", "");
    await explorer.getByText("Enter a serial number.").waitFor();
    await type("Serial Lot Number", "1002-B");
    await explorer.getByText("Enter a serial number.").waitFor({ state: "hidden" });
    await type("Name", "New filling machine");
    // The new name raises a message with Ok. It is still unanswered when the page reloads, so the
    // press on Ok below works only if the message comes back with the machine.
    if (isAlone) {
      await button("Ok").waitFor();
      await device.page.reload();
      await chooseAlone();
    }
    await press(button("Ok"));
    await node("New filling machine").waitFor();

    await act("Mark as inspected");
    await press(button("Yes"));
    await expect.poll(() => field("Last Inspection").inputValue()).not.toBe("");
    await press(node("Northfield Plant"));
    await expect.poll(() => field("Name").inputValue()).toBe("Northfield Plant");
    await act("Add New Location");
    await node("New Location").waitFor();

    await press(button("Search"));
    await explorer.getByRole("searchbox").fill("1001");
    await device.page.keyboard.press("Enter");
    const found = explorer.getByRole("grid").getByRole("row").filter({ hasText: /\d/ });
    await expect.poll(() => found.count()).toBe(1);
    await press(found);
    await expect.poll(() => node("FM-20 No. 1001").getAttribute("aria-selected")).toBe("true");

    await (isAlone ? syncAlone(device.page) : device.sync());
    const { get } = await signIn(org);
    // URLSearchParams escapes the spaces and quotes of the query. The callers poll, because
    // syncAlone returns right after its click and the records may arrive later.
    const atOffice = async (query: string) => {
      const { body } = await get<{ records: { Name: string }[] }>(
        `/services/data/v36.0/query?${new URLSearchParams({ q: query })}`,
      );
      return body.records.map(({ Name }) => Name);
    };
    // Searching by the new serial number and expecting the new name proves both edits at once; no
    // record or a second one would fail.
    const machines = "SELECT Name FROM ZAVAZ__Installed_Product__c WHERE ZAVAZ__Serial_Lot_Number__c = '1002-B'";
    await expect.poll(() => atOffice(machines)).toEqual(["New filling machine"]);
    const places = "SELECT Name FROM ZAVAZ__Site__c WHERE Name = 'New Location'";
    await expect.poll(() => atOffice(places)).toEqual(["New Location"]);
    await filled.throwAway();
  },
);
