/*
 * Searches for machines from within the explorer, by touch on a tablet and by keyboard on a
 * laptop, and checks that the chosen result becomes the selected node of the tree. Both tests
 * start from the same opened search and get its locators from one helper.
 */
import { expect, it } from "vitest";
import { FilledDevice } from "./filled-device.ts";

/** Starts a device and opens the explorer's search for WO-00001's customer. */
async function openSearch(form: "tablet" | "laptop") {
  const filled = await FilledDevice.start(form);
  const { page } = filled.device;
  await filled.device.takeStep(1, "Open tree view");
  const explorer = filled.device.explorer;
  const button = (name: string) => explorer.getByRole("button", { name, exact: true }).filter({ visible: true });
  const expectChosen = (name: string) =>
    explorer.getByRole("treeitem", { name, exact: true, selected: true }).waitFor();
  // The first selection must be settled before the search opens, or it could be mistaken for the
  // outcome of a later step.
  await expectChosen("FM-20 No. 1001");
  await button("Search").tap();
  const text = explorer.getByRole("searchbox");
  await text.waitFor();
  // Leaves out rows without a digit, such as a heading.
  const found = explorer.getByRole("grid").getByRole("row").filter({ hasText: /\d/ });
  return { filled, keyboard: page.keyboard, explorer, button, expectChosen, text, found };
}

it("finds a machine by touch, and opens it in the tree", async () => {
  const { filled, explorer, button, expectChosen, text, found } = await openSearch("tablet");
  await button("Contains").tap();
  await explorer.getByRole("menuitem", { name: "End with" }).tap();
  // Typed in lower case on purpose: "no. 3001" must find the name ending in "No. 3001".
  await text.fill("no. 3001");
  await button("Search").tap();
  await expect.poll(() => found.allInnerTexts()).toEqual(["Control Panel No. 3001\nFilling Hall"]);
  await found.tap();
  await expectChosen("Control Panel No. 3001");

  await button("Search").tap();
  await expect.poll(() => found.count()).toBe(4); // all machines of the customer, whatever was typed before
  await button("Cancel").tap();
  await expectChosen("Control Panel No. 3001");
  await filled.throwAway();
});

it("finds a machine by keyboard", async () => {
  const { filled, keyboard, expectChosen, found } = await openSearch("laptop");
  // Nothing is focused first, so this works only if the search box has the focus when the search
  // opens.
  await keyboard.type("1002");
  await keyboard.press("Enter");
  await expect.poll(() => found.allInnerTexts()).toEqual(["FM-20 No. 1002\nNorthfield Plant"]);
  await keyboard.press("ArrowDown");
  await keyboard.press("Enter");
  await expectChosen("FM-20 No. 1002");
  await keyboard.press("ArrowUp"); // continues from the last result
  await keyboard.press("Enter");
  // Seal Kit is the node just above FM-20 No. 1002, so one ArrowUp from the chosen result reaches
  // it.
  await expectChosen("Seal Kit");
  await filled.throwAway();
});
