/*
 * Changes the tree by touch and stops the device after the changes, to check that each one
 * survives a restart and reaches the org. After a restart the device syncs and the explorer is
 * opened again from the machine's record, so what is then seen comes from what was kept. The
 * changes build on each other: a new location gets products, then a machine with its parts, then a
 * copy of that machine. At the end a separate sign-in asks the org itself what stands at the
 * location.
 */
import type { Locator } from "playwright-core";
import { expect, it, vi } from "vitest";
import { signIn } from "#org/testing/visitor";
import { FilledDevice } from "./filled-device.ts";
import { dragFrom } from "./finger.ts";

const MACHINE = "a0I000000000001EAA";

it("keeps whatever is changed in the tree, though the power goes right after, and brings it to the org", async () => {
  const filled = await FilledDevice.start();
  const { device } = filled;
  // A function, because each restart of the device calls for the explorer to be looked up again.
  const tree = () => device.explorer;
  const rows = () => tree().locator(".explorer-tree .x-rows > .x-row");
  const row = (name: string) => rows().filter({ hasText: name });
  const button = (name: string) => tree().getByRole("button", { name, exact: true }).filter({ visible: true });

  const open = async () => {
    await device.showRecord(MACHINE);
    await device.page.getByText("FM-20 No. 1001", { exact: true }).filter({ visible: true }).first().waitFor();
    await device.page.locator(".dpx-console-titlebar").getByRole("button", { name: "Actions" }).tap();
    await device.page.getByRole("button", { name: "Open tree view" }).tap();
    await row("FM-20 No. 1001").first().waitFor();
  };
  // The stop comes first, without waiting for anything to be saved, so a change that was only
  // shown but not stored would be lost here.
  const loseThePower = async () => {
    await device.stop();
    await device.start();
    await device.waitUntilReady();
    await device.sync();
    await open();
  };
  const act = async (node: Locator, action: string) => {
    await node.tap();
    await button("Actions").tap();
    await tree().getByRole("menuitem", { name: action, exact: true }).tap();
  };
  /** The visible nodes, each with its parent. */
  const standing = () =>
    rows().evaluateAll((all) => {
      // Holds the latest name seen at each level. Rows come from top to bottom, so the entry one
      // level up is the parent; a row at level 1 gets "undefined" as its parent.
      const path: string[] = [];
      return all.map((row) => {
        const level = Number(row.ariaLevel);
        path[level] = row.querySelector(".x-tree-text")!.textContent!;
        return `${path[level]} < ${path[level - 1]}`;
      });
    });
  // Other nodes may stand in the tree as well; only the given places must be among them, and they
  // get five seconds to appear.
  const stands = (...places: string[]) =>
    vi.waitFor(async () => expect(await standing()).toEqual(expect.arrayContaining(places)), 5000);

  await open();
  await act(row("Northfield Plant"), "Add New Location");
  await stands("New Location < Northfield Plant");
  await loseThePower();
  await stands("New Location < Northfield Plant");

  await act(row("New Location"), "Add New Installed Product");
  // The second search must not lose the first tick, since both products are added together.
  for (const name of ["Dosing Pump P-4", "Control Panel CP-2"]) {
    await tree().getByRole("searchbox").fill(name);
    await button("Go").tap();
    await tree().getByRole("row").filter({ hasText: name }).locator(".x-cell-check").tap();
  }
  await button("Add").tap();
  await stands("Dosing Pump P-4 < New Location", "Control Panel CP-2 < New Location");
  await act(row("Dosing Pump P-4"), "Delete");
  await button("Yes").tap();
  await row("Dosing Pump P-4").waitFor({ state: "detached" });
  await loseThePower();

  const [from, to] = await Promise.all([row("FM-20 No. 1001").boundingBox(), row("New Location").boundingBox()]);
  // The finger starts inside the machine's row and moves by the distance between the tops of the
  // two rows: with tops at 100 and 300 it moves 200 down, to the same spot in the target row.
  await dragFrom(device.page, { x: from!.x + 150, y: from!.y + 20 }, to!.y - from!.y);
  await stands("FM-20 No. 1001 < New Location");
  await loseThePower();
  // The pump was not dragged itself; it has to follow its machine.
  await stands("FM-20 No. 1001 < New Location", "Dosing Pump No. 2001 < FM-20 No. 1001");

  await act(row("FM-20 No. 1001"), "Clone Install Product");
  await tree().getByLabel("Clone all child Records").check();
  await button("Yes").tap();
  const [machine, part] = ["FM-20 No. 1001 < New Location", "Dosing Pump No. 2001 < FM-20 No. 1001"];
  // the copy is right below the original, and expanded
  await vi.waitFor(async () => expect(`${await standing()}`).toContain(`${machine},${machine},${part}`), 5000);
  await loseThePower();

  const office = await signIn(filled.org);
  const q = "SELECT Name FROM ZAVAZ__Installed_Product__c WHERE ZAVAZ__Site__r.Name = 'New Location' ORDER BY Name";
  const path = `/services/data/v60.0/query?${new URLSearchParams({ q })}`;
  const { records } = (await office.get<{ records: { Name: string }[] }>(path)).body;
  const family = ["Dosing Pump No. 2001", "FM-20 No. 1001", "Seal Kit"];
  // The panel appears once and each of the three family members twice, as original and copy, which
  // makes seven names. The deleted Dosing Pump P-4 must be absent.
  expect(records.map(({ Name }) => Name)).toEqual(["Control Panel CP-2", ...family.flatMap((name) => [name, name])]);
  await filled.throwAway();
});
