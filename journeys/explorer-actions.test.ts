/*
 * Drives the explorer's tree on a laptop and checks which actions its menu offers, what they
 * change in the tree and the database, and which addresses they open. The tests share a filled
 * device and its explorer frame, which shareDevice hands over before the helpers can be used. The
 * helpers pick a row, take an action from the menu for the chosen node, or run SQL inside the
 * page. Several steps rely on the node that the step before left chosen, so their order matters.
 * The later tests reopen the explorer from a work order after changing the data beneath it.
 */
import type { FrameLocator } from "playwright-core";
import { expect, it, vi } from "vitest";
import type { Root as Metamodel } from "#modules/com.tarvonel.client.asterwell/src/metamodel/root";
import type { FilledDevice } from "./filled-device.ts";
import { shareDevice } from "./shared-device.ts";

let filled: FilledDevice;
let tree: FrameLocator;

shareDevice("laptop", (shared) => {
  filled = shared;
  tree = filled.device.explorer;
});

/**
 * Matches any row whose text contains the name. It is a function because tree has no value until
 * the device has been handed over.
 */
const row = (name: string) => tree.locator(".explorer-tree .x-rows > .x-row").filter({ hasText: name });

const actions = () => tree.getByRole("button", { name: "Actions", exact: true });

/**
 * Acts on whichever node is chosen at that moment, and expects the menu to be closed.
 */
async function take(action: string): Promise<void> {
  await actions().click();
  await tree.getByRole("menuitem", { name: action, exact: true }).click();
}

/**
 * The callback runs in the page, where variables of this file don't exist, so the query is passed
 * as an argument.
 */
function run(query: string) {
  return filled.device.page.evaluate(
    (query) => com.tarvonel.client.offline.sal.model.utils.execQuery({ query }),
    query,
  );
}

it("offers what fits the chosen node, by mouse and keyboard, and the office's own actions too", async () => {
  const { device } = filled;
  const { page } = device;
  await device.takeStep(3, "Open tree view");
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key);
  };

  // Gives one character for each menu entry, "x" if enabled and "-" if not, and closes the menu
  // again so that the next call can open it. The node stays chosen afterwards.
  const offered = async (node: string) => {
    await row(node).click();
    await actions().click();
    // a sync may change the office's actions while the menu is open
    await tree.locator("body").evaluate(async () => {
      const explorer = KLOR.getCurrentApplication() as unknown as { getRootContainer(): { meta: Metamodel } };
      await explorer.getRootContainer().meta.refresh();
    });
    const entries = tree.getByRole("menuitem");
    const enabled = await entries.evaluateAll((all) => all.map((each) => !(each as HTMLButtonElement).disabled));
    await press("Escape");
    return enabled.map((isEnabled) => (isEnabled ? "x" : "-")).join("");
  };
  await row("Seal Kit").waitFor();
  // in the order of the menu: add product, clone, add location, delete; then the office's own: inspected, page
  expect([await offered("Filling Hall"), await offered("Seal Kit")]).toEqual(["x-x---", "xx--xx"]);

  // Seal Kit is still chosen, with "xx--xx" on offer. From the first entry, one ArrowDown leads to
  // the second and the next one skips the two disabled entries, so Enter takes the fifth, the
  // inspection.
  await actions().focus();
  await press("Enter", "ArrowDown", "ArrowDown", "Enter");
  await tree.getByRole("alertdialog").waitFor();
  await press("Tab", "Enter");
  const inspection = tree.locator(".explorer-view").filter({ visible: true }).getByLabel("Last Inspection");
  await vi.waitFor(async () => expect(await inspection.inputValue()).not.toBe(""), 5000);
  await actions().click();
  await tree.getByRole("menuitem", { name: "Open product page" }).click();
  // The address keeps its parameter even though there is no serial number to put into it.
  await vi.waitFor(() => expect(device.opened).toEqual(["https://products.demo.example?serial="]), 5000);

  // Mouse moves need coordinates, so this finds the centre of a row. The row must be visible, or
  // there is no box to measure.
  const middleOf = async (name: string) => {
    const { x, y, width, height } = (await row(name).boundingBox())!;
    return [x + width / 2, y + height / 2] as const;
  };
  await page.mouse.move(...(await middleOf("Seal Kit")));
  await page.mouse.down();
  // The steps send intermediate mouse moves, as a real drag would, instead of a single jump to the
  // target.
  await page.mouse.move(...(await middleOf("FM-20 No. 1001")), { steps: 5 });
  await page.mouse.up();
  const level = () => row("Seal Kit").getAttribute("aria-level");
  // The kit now stands one level below the machine it was dropped on, which is itself at level 3.
  await vi.waitFor(async () => expect(await level()).toBe("4"), 5000);

  // the office may configure values that move a machine
  await page.evaluate(async () => {
    // Wrapping the text in json() makes SQLite insert it as an object; without that it would be
    // stored as a plain string.
    const field = `json('{"targetField":"ZAVAZ__Parent__c","value":""}')`;
    const query = `UPDATE Configuration SET Value = json_set(Value, '$.mappings[0].mappingFields[0]', ${field})`;
    await com.tarvonel.client.offline.sal.model.utils.execQuery({ query });
  });
  await actions().click();
  await tree.getByRole("menuitem", { name: "Mark as inspected" }).click();
  await tree.getByRole("button", { name: "Yes" }).click();
  // The same action now also empties the kit's parent, which lifts it from level 4 to 3.
  await vi.waitFor(async () => expect(await level()).toBe("3"), 5000);
});

/** Opens the explorer from a work order, and first leaves the one that is open. */
async function openFrom(order: number): Promise<void> {
  await filled.device.leaveExplorer();
  await filled.device.takeStep(order, "Open tree view");
}

it("opens addresses that speak of places and customers, from these and from their machines", async () => {
  // Each key serves as the address's name, its URL parameter and its menu entry, and openAll uses
  // the keys to recognise these entries.
  const sources = { Customer: "Account", Location: "ZAVAZ__Site__c", Corner: "ZAVAZ__Sub_Location__c" };
  const addresses = Object.entries(sources).map(([name, sourceObjectName]) => {
    const urlParameters = [{ name, parameterType: "Field Name", value: "Name" }];
    return { name, sourceObjectName, targetURL: "https://office.example", urlParameters };
  });
  // Not a key of sources, so openAll passes over it; it is taken by itself at the end, where a
  // message has to be answered.
  addresses.push({
    name: "Tool",
    sourceObjectName: "ZAVAZ__Site__c",
    targetURL: "pumptool://orders",
    urlParameters: [],
  });
  // The action has the same name as its address, which links the two lists.
  const offered = addresses.map(({ name }) => ({ name, action: name, actionType: "customurl" }));
  const configuration = JSON.stringify({ actions: offered, customUrls: addresses });
  // json_patch replaces whole arrays, so these actions and addresses displace the earlier ones,
  // while other keys of the configuration stay. The JSON must not contain an apostrophe, which
  // would end the SQL string.
  await run(`UPDATE Configuration SET Value = json_patch(Value, '${configuration}')`);
  await openFrom(3);
  await tree.getByLabel("WO-00003").click(); // removes the filter, so that all machines are shown
  const cases: [node: string, opened: string[]][] = [
    ["Filling Hall", ["Location=Filling Hall"]],
    ["Line 2", ["Corner=Line 2"]],
    ["Control Panel", ["Customer=Northfield Dairy", "Location=Filling Hall", "Corner=Line 2"]],
    ["FM-20 No. 1002", ["Customer=Northfield Dairy", "Location=Northfield Plant"]],
  ];
  for (const [node, expected] of cases) {
    await row(node).click();
    await filled.device.page.keyboard.press("ArrowRight"); // expands the node
    expect(await openAll(), node).toEqual(expected);
  }
  await take("Tool");
  await tree.getByText("The application does not exist").waitFor();
  await tree.getByRole("button", { name: "OK" }).click();

  async function openAll(): Promise<string[]> {
    const { opened } = filled.device;
    // Empties the device's own array in place; assigning a new one here would leave the device
    // adding to the old one.
    opened.length = 0;
    await actions().click();
    const entries = tree.getByRole("menuitem").and(tree.locator(":enabled"));
    // The names are read while the menu is open, which is then closed because take opens it anew
    // for each.
    const names = (await entries.allTextContents()).filter((name) => name in sources);
    await filled.device.page.keyboard.press("Escape");
    for (const [position, name] of names.entries()) {
      await take(name);
      // Waiting for each address before taking the next action keeps them in menu order.
      await vi.waitFor(() => expect(opened).toHaveLength(position + 1), 5000);
    }
    return opened.map((address) => decodeURIComponent(address.slice(address.indexOf("?") + 1)));
  }
});

it("gives a customer their first location, whether or not they have a machine, and others beside it", async () => {
  const brewery = "001000000000003AAA";
  // Leaves the brewery with a machine that has no location, and whose status lets "Installed only"
  // hide it later.
  const move = `ZAVAZ__Company__c = '${brewery}', ZAVAZ__Site__c = '', ZAVAZ__Status__c = 'Ordered'`;
  await run(`UPDATE ZAVAZ__Installed_Product__c SET ${move} WHERE Name = 'FM-20 No. 1002'`);
  await openFrom(2);
  await row("FM-20 No. 1002").waitFor();
  await take("Add New Location");
  await row("New Location").waitFor();
  expect(await row("New Location").getAttribute("aria-level")).toBe("1");
  // No click is needed first, since a newly added location is already the chosen node.
  await take("Delete");
  await tree.getByRole("button", { name: "Yes" }).click();
  await row("New Location").waitFor({ state: "detached" });
  // Hides the ordered machine, so the next location is added while the tree has no node at all.
  await tree.getByLabel("Installed only").click();
  await tree.getByText("No records found").waitFor();
  await take("Add New Location");
  await row("New Location").waitFor();
  await take("Delete"); // leaves the tree empty
  await tree.getByRole("button", { name: "Yes" }).click();
  await tree.getByText("No records found").waitFor();
  await take("Add New Location");
  await row("New Location").waitFor();
  const places = await run("SELECT ZAVAZ__Account__c AS customer FROM ZAVAZ__Site__c WHERE Name = 'New Location'");
  // A single row also proves that the two deleted locations are gone from the database, not just
  // from the tree.
  expect(places).toEqual([{ customer: brewery }]);

  await tree.getByLabel("WO-00002").click();
  const name = "Lakeside Brewery";
  await tree.getByRole("button", { name, exact: true }).click();
  await tree.getByRole("menuitem", { name, exact: true }).click();
  await filled.device.sync();
  await take("Add New Location"); // next to the first one
  // Two rows match here, which getAttribute would refuse; evaluateAll accepts any number but
  // doesn't wait, hence the retries below.
  const levels = () => row("New Location").evaluateAll((all) => all.map((each) => each.ariaLevel));
  await vi.waitFor(async () => expect(await levels()).toEqual(["1", "1"]), 5000);

  await openFrom(2); // which hides both
  await row("FM-20 No. 1002").waitFor();
  await take("Add New Location");
  await row("New Location").waitFor();
  await take("Delete");
  await tree.getByRole("button", { name: "Yes" }).click();
  // Once the location is deleted, the choice passes to the remaining machine, so the menu still
  // has a node to act on.
  await tree.getByRole("treeitem", { name: "FM-20 No. 1002", selected: true }).waitFor();
});
