/*
 * Checks which nodes the explorer's tree shows and which one is selected, as filters, customers,
 * syncs and edits change. The tests share one tablet, so each opens the explorer anew and changes
 * made by one may be seen by the next. Most expectations compare the tree as a list of names with
 * dots for depth and brackets for the selection. Data is changed either in the device's own
 * database or at the org, from where a sync brings it.
 */
import type { FrameLocator } from "playwright-core";
import { expect, it, onTestFinished, vi } from "vitest";
import { Database } from "#container/database";
import { Office } from "#modules/com.tarvonel.client.sync/src/testing/office";
import type { FilledDevice } from "./filled-device.ts";
import { shareDevice } from "./shared-device.ts";

/**
 * Both are filled in by shareDevice's callback, so they can be used inside the tests but not while
 * the module loads.
 */
let filled: FilledDevice;
let explorer: FrameLocator;

shareDevice("tablet", (shared) => {
  filled = shared;
  explorer = filled.device.explorer;
});

/** Opens the explorer from a work order, and first leaves the one that is open. */
async function open(order: number): Promise<void> {
  await filled.device.leaveExplorer();
  await filled.device.takeStep(order, "Open tree view");
}

const button = (name: string) => explorer.getByRole("button", { name, exact: true }).filter({ visible: true });

/** The visible names, each after one dot for each node above it; the selected name is in brackets. */
function tree(): Promise<string[]> {
  // A node at level 3 gets two dots, and a selected one reads like "..[FM-20 No. 1001]". The rows
  // are read at once, without waiting for them to appear, so the callers poll unless they want the
  // state of that very moment.
  return explorer.getByRole("treeitem").evaluateAll((rows) =>
    rows.map((row) => {
      const name = row.textContent!.trim();
      const dots = ".".repeat(Number(row.ariaLevel) - 1);
      return `${dots}${row.ariaSelected === "true" ? `[${name}]` : name}`;
    }),
  );
}

it("opens where the work order's machines are, and shows the rest when asked", async () => {
  await open(3);
  const path = ["Northfield Plant", ".Filling Hall", "..FM-20 No. 1001", "...Dosing Pump No. 2001", "....[Seal Kit]"];
  await expect.poll(tree).toEqual(path);
  await expect.poll(() => button("Northfield Dairy").isDisabled()).toBe(true);
  // The order is about a part, the seal kit, so its own filter and this one together leave
  // nothing.
  await explorer.getByLabel("Machines only").tap();
  await explorer.getByText("No records found").waitFor(); // without a dialog, which would cover the button to go back
  await explorer.getByLabel("Machines only").tap();
  await expect.poll(tree).toEqual(path);
  await explorer.getByLabel("WO-00003").tap();
  await expect.poll(tree).toEqual([...path.slice(0, 2), "..Line 2", ...path.slice(2), ".FM-20 No. 1002"]);
  await explorer.getByLabel("Machines only").tap();
  // Now parts and places without a machine are hidden. The selected Seal Kit is among them, so no
  // name is in brackets.
  await expect.poll(tree).toEqual([...path.slice(0, 3), ".FM-20 No. 1002"]);
  await button("Northfield Dairy").tap();
  await explorer.getByRole("menuitem", { name: "Harbour Clinic" }).tap();
  await expect.poll(tree).toEqual(["[Main Building]"]);
});

it("says when one of the order's machines isn't on the device, and shows the other", async () => {
  // Gives a record another id in the device's database, so that the order's reference to it leads
  // nowhere. The ids are passed as an argument because the function runs in the page and can't see
  // the test's variables.
  const changeId = (from: string, to: string) =>
    filled.device.page.evaluate(
      async (ids) => {
        const query = `UPDATE ZAVAZ__Installed_Product__c SET Id = '${ids[1]}' WHERE Id = '${ids[0]}'`;
        await com.tarvonel.client.offline.sal.model.utils.execQuery({ query });
      },
      [from, to],
    );
  await changeId("a0I000000000003EAA", "elsewhere");
  await open(1);
  await explorer.getByText("may not be available in the tree view").waitFor();
  await button("Ok").tap();
  await expect.poll(tree).toContain("..[FM-20 No. 1001]");
  // Counts the rows while the order's filter is on. The first tap below lifts the filter, so the
  // count must differ; the second sets it again, and the count must be the same as here.
  const rowsWithAll = (await tree()).length;
  for (const isNarrowed of [false, true]) {
    await explorer.getByLabel("WO-00001").tap();
    await expect.poll(async () => (await tree()).length === rowsWithAll).toBe(isNarrowed);
  }
  expect(await button("Ok").count()).toBe(0); // the technician has been told already
  // The device is shared, so the record gets its own id back.
  await changeId("elsewhere", "a0I000000000003EAA");
});

it("stays as the technician has left it when a sync brings changes", async () => {
  await open(1);
  const opened = ["Northfield Plant", ".Filling Hall", "..[FM-20 No. 1001]", "...Dosing Pump No. 2001", "....Seal Kit"];
  await expect.poll(tree).toEqual(opened); // the order is about the machine and a part of it
  const { page } = filled.device;
  await explorer.getByRole("treeitem", { selected: true }).focus();
  // On an opened node ArrowRight goes to the first child, here the pump, and Enter selects it.
  await page.keyboard.press("ArrowRight");
  await page.keyboard.press("Enter");
  const left = ["Northfield Plant", ".Filling Hall", "..FM-20 No. 1001", "...[Dosing Pump No. 2001]", "....Seal Kit"];
  await expect.poll(tree).toEqual(left);
  filled.org.happen("a machine gets another number");
  await filled.device.sync();
  // The method with returns a copy, so left keeps the old name for the comparison further down.
  await expect.poll(tree).toEqual(left.with(2, "..FM-20 No. 1099"));
  filled.org.happen("a part of a machine is scrapped");
  await filled.device.sync();
  // the seal kit was inside the scrapped part
  await expect.poll(tree).toEqual([...left.slice(0, 2), "..FM-20 No. 1099", "..Seal Kit"]);
  await explorer.getByText("Select an item from the tree").waitFor();
  await page.evaluate(() => {
    const syncs = KLOR.getClient().getServiceInstance("com.tarvonel.client.syncmanager")!;
    const { contentDocument } = document.querySelector<HTMLIFrameElement>("iframe[name=GearlensWindow]")!;
    const tapLast = () => {
      // Unbinding first makes this happen once, or later syncs would tap again.
      syncs.unbind("SYNC_STOPPED", tapLast);
      [...contentDocument!.querySelectorAll<HTMLElement>("[role=treeitem]")].at(-1)!.click();
    };
    syncs.bind("SYNC_STOPPED", tapLast); // after the tree has begun to read its records again
  });
  await filled.device.sync();
  // A poll would pass at once on a selection that the reading tree is about to lose, so the test
  // waits and looks a single time.
  await page.waitForTimeout(500); // until it has read them
  expect(await tree()).toContain("..[Seal Kit]");
});

it("leaves what is being typed alone when a sync ends, though a filter hides the machine by then", async () => {
  // Matches the selected machine whatever its number is, for example 1001 or 1099.
  const machine = expect.stringContaining("..[FM-20 No.");
  await open(1);
  const status = explorer.getByLabel("Status", { exact: true });
  await status.waitFor();
  await explorer.getByLabel("WO-00001").tap();
  await explorer.getByLabel("Installed only").tap();
  await expect.poll(tree).toContain(".FM-20 No. 1002");
  await status.tap();
  // A retired machine no longer fits "Installed only", but the tree leaves it out only when it is
  // read again after the sync.
  await explorer.getByText("Retired", { exact: true }).tap();
  const serial = explorer.getByLabel("Serial Lot Number");
  await serial.fill("77");
  const office = await Office.open(filled.org);
  const Id = "a0I000000000001EAA";
  // Changes another field of the same machine at the org. Once the new date is in the form, the
  // sync has surely refreshed it, and the text being typed has been put at risk.
  await office.change("ZAVAZ__Installed_Product__c", { Id, ZAVAZ__Date_Installed__c: "2020-01-02" });
  await filled.device.sync();
  await expect.poll(tree).not.toContainEqual(machine);
  await expect.poll(() => explorer.getByLabel("Date Installed").inputValue()).toBe("1/2/20");
  // Goes to whatever has the focus. The result "77-A" shows that the serial number's field has
  // kept both its focus and its cursor behind "77".
  await filled.device.page.keyboard.type("-A");
  expect(await serial.inputValue()).toBe("77-A");
  await explorer.getByLabel("Installed only").tap();
  await expect.poll(tree).toContainEqual(machine);
});

it("says when an order has no customer, and shows the first one's tree", async () => {
  await open(5);
  await explorer.getByText("The selected record does not have an account").waitFor();
  await button("Ok").tap();
  // No brackets: without a customer in the order, no node is selected.
  await expect.poll(tree).toEqual(["Northfield Plant"]);
});

it("says when it can't read a customer's machines, and tries again", async () => {
  await open(5);
  await button("Ok").tap();
  await expect.poll(tree).toEqual(["Northfield Plant"]);
  // Replaces the method for every Database instance in this process, so it must come after the
  // first tree has been read and be undone before Retry.
  const disk = vi.spyOn(Database.prototype, "run").mockImplementation(() => {
    throw new Error("disk I/O error");
  });
  // Undoes the mock even if the test fails before it gets to the line below; restoring twice does
  // no harm.
  onTestFinished(() => disk.mockRestore());
  await button("Northfield Dairy").tap();
  await explorer.getByRole("menuitem", { name: "Harbour Clinic" }).tap();
  await button("Retry").waitFor();
  disk.mockRestore();
  await button("Retry").tap();
  await expect.poll(tree).toEqual(["[Main Building]"]);
});

it("shows new records as before when they get their ids from a sync that fails later", async () => {
  await open(1);
  const act = async (node: string, action: string) => {
    await explorer.getByRole("treeitem", { name: node }).tap();
    await button("Actions").tap();
    await explorer.getByRole("menuitem", { name: action }).tap();
  };
  const choose = (product: string) =>
    explorer.getByRole("row").filter({ hasText: product }).locator(".x-cell-check").tap();
  await act("Northfield Plant", "Add New Location");
  await act("New Location", "Add New Installed Product");
  await choose("Control Panel CP-2");
  await button("Add").tap();
  await act("Control Panel CP-2", "Add New Installed Product");
  await choose("Dosing Pump P-4");
  const { mishaps } = filled.org.switches;
  // Makes a later part of the sync fail, after the new records have got their ids. The dialog to
  // add a pump stays open meanwhile, so its parent changes its id before Add is tapped.
  mishaps.push({ kind: "broken", on: "PRICE" });
  await filled.device.sync();
  // Empties the very array that the org's switches hold; a new array in its place here wouldn't
  // reach them.
  mishaps.length = 0;
  await button("Add").tap();
  const added = [".New Location", "..Control Panel CP-2", "...[Dosing Pump P-4]"];
  // arrayContaining accepts further rows and ignores the order, as the customer's other nodes are
  // in the tree too.
  await expect.poll(tree).toEqual(expect.arrayContaining(added));
  await explorer.getByRole("treeitem", { name: "New Location" }).tap();
  await filled.device.sync();
  const left = [".[New Location]", "..Control Panel CP-2", "...Dosing Pump P-4"];
  await filled.device.page.waitForTimeout(500); // the tree is read again
  expect(await tree()).toEqual(expect.arrayContaining(left));
  await act("Northfield Plant", "Add New Location"); // while the tree shows only the order's machines and new records
  // The earlier location has lost the selection to the new one of the same name, so the expected
  // list has the name once without brackets and once with them.
  await expect.poll(tree).toEqual(expect.arrayContaining([".New Location", ...left.slice(1), ".[New Location]"]));
});

it("stays with a customer who has but a part of somebody else's machine when a sync ends", async () => {
  const { device } = filled;
  const { page } = device;
  await device.leaveExplorer();
  await page.evaluate(async () => {
    // Hands the seal kit to another customer and clears its site, while it remains part of a
    // machine that isn't theirs. With neither place nor parent to show, it has to stand at the top
    // of the tree.
    const owner = "ZAVAZ__Company__c = '001000000000003AAA', ZAVAZ__Site__c = ''";
    const query = `UPDATE ZAVAZ__Installed_Product__c SET ${owner} WHERE Name = 'Seal Kit'`;
    await com.tarvonel.client.offline.sal.model.utils.execQuery({ query });
  });
  await device.showRecord("a0I000000000003EAA");
  await page.getByText("Seal Kit", { exact: true }).filter({ visible: true }).first().waitFor();
  await page.locator(".dpx-console-titlebar").getByRole("button", { name: "Actions" }).tap();
  await page.getByRole("button", { name: "Open tree view" }).tap();
  await expect.poll(tree).toEqual(["[Seal Kit]"]);
  await device.sync();
  await page.waitForTimeout(500); // the tree is read again
  // The button with the customer's name tells that the explorer hasn't switched to another
  // customer, even though this one has no place in the tree.
  expect([await button("Lakeside Brewery").count(), ...(await tree())]).toEqual([1, "[Seal Kit]"]);
});

it("shows a machine where it was put, also when that place was hidden", async () => {
  await open(2);
  await explorer.getByLabel("WO-00002").tap();
  // This hides places without machines, and with them the one that the machine is moved to next.
  await explorer.getByLabel("Machines only").tap();
  await explorer.getByRole("treeitem", { name: "FM-20 No. 1002" }).tap();
  await explorer.getByLabel("Site", { exact: true }).tap();
  await explorer.getByRole("row", { name: "Main Building Harbour Clinic", exact: true }).tap();
  await expect.poll(tree).toEqual(expect.arrayContaining(["Main Building", ".[FM-20 No. 1002]"]));
});

it("keeps the chosen machine in sight when its order's filter no longer hides dozens of others", async () => {
  await filled.device.page.evaluate(async () => {
    // Adds 41 machines, Belt 100 to Belt 140, with the site and customer of FM-20 No. 1002, so
    // that they become its neighbours. The number of three digits completes each id to 18
    // characters.
    const query = `WITH RECURSIVE Belts (Number) AS (SELECT 100 UNION ALL SELECT Number + 1 FROM Belts WHERE Number < 140)
      INSERT INTO ZAVAZ__Installed_Product__c (Id, Name, LastModifiedDate, ZAVAZ__Site__c, ZAVAZ__Company__c)
      SELECT 'a0I000000009' || Number || 'EAA', 'Belt ' || Number, '2099-01-01', ZAVAZ__Site__c, ZAVAZ__Company__c
      FROM Belts, ZAVAZ__Installed_Product__c WHERE Name = 'FM-20 No. 1002'`;
    await com.tarvonel.client.offline.sal.model.utils.execQuery({ query });
  });
  await open(2);
  await explorer.getByLabel("WO-00002").tap();
  await expect.poll(tree).toEqual(expect.arrayContaining([".Belt 140", ".[FM-20 No. 1002]"]));
});

it("keeps the tree in sight below dozens of filters, and each of these within reach", async () => {
  await filled.device.page.evaluate(async () => {
    // Thirty filters, from Filter 0 to Filter 29, take the place of the configured ones.
    const filters = Array.from({ length: 30 }, (_, at) => ({ name: `Filter ${at}`, expression: { exprType: "root" } }));
    const query = `UPDATE Configuration SET Value = json_set(Value, '$.filters', json('${JSON.stringify(filters)}'))`;
    await com.tarvonel.client.offline.sal.model.utils.execQuery({ query });
  });
  await open(2);
  // A tap scrolls to its target and fails if something else covers it, so the last filter and,
  // below, the last node prove to be within reach.
  await explorer.getByLabel("Filter 29").tap();
  await expect.poll(tree).not.toEqual([]);
  await explorer.getByLabel("WO-00002").tap();
  await explorer.getByRole("treeitem").last().tap();
});
