// takes a minute or more
import axe from "axe-core";
import type { Frame } from "playwright-core";
import { it } from "vitest";
import type { Device } from "./device.ts";
import { FilledDevice } from "./filled-device.ts";

/** Milliseconds until a screen that has just opened stands still. */
const REST = 500;
/** Milliseconds until a notice has gone. */
const FADING = 1500;

const EDIT = "Edit work order";
/** Ways through the screens: perhaps a step of a work order's menu, and then what is tapped. */
const WAYS = [
  [EDIT, "Contact"],
  [EDIT, "Problem Description"],
  [EDIT, "Scheduled Date Time"],
  [EDIT, "Priority"],
  ["Service report", "Customer signature"],
  ["Open tree view", "Actions"],
  ["Open tree view", "Search"],
];
const ON_LARGE_SCREENS = [
  ["", "Week", "Month", "Map", "Search", "Create New", "Recents", "Tasks", "Tools"],
  [EDIT, "Seal Kit SK-1"],
  ["Checklists", "Site safety"],
  ["Troubleshooting", "Chatter"],
];
const ON_PHONES = [
  ["", "Menu", "Search", "Work Orders"],
  ["", "Menu", "Tools", "Sync Status and Actions"],
  [EDIT, "Parts", "Seal Kit SK-1"],
];

it.concurrent.for([
  ["tablet", ON_LARGE_SCREENS],
  ["laptop", ON_LARGE_SCREENS],
  ["phone", ON_PHONES],
] as const)("all screens of a %s can be used by ear and by keyboard, and read by weak eyes", async (test, context) => {
  const [form, ways] = test;
  const filled = await FilledDevice.start(form);
  context.onTestFinished(() => filled.throwAway());
  const { device } = filled;
  const found = new Set<string>();
  for (const [step, ...names] of [...WAYS, ...ways]) {
    if (step) await device.takeStep(1, step);
    for (const name of ["", ...names]) {
      if (name) await use(device, name);
      await device.page.waitForTimeout(REST);
      if ((await faultsOn(device)).length === 0) continue;
      await device.page.waitForTimeout(FADING); // a notice that is just fading is hard to read, so only what stays counts
      for (const fault of await faultsOn(device)) found.add(`${step} ${name}: ${fault}`);
    }
    await device.page.reload();
    await device.waitUntilReady();
  }
  context.expect([...found]).toEqual([]);
});

/** Clicks on the first control whose name begins like this. */
async function use({ page, explorer }: Device, name: string): Promise<void> {
  const place = (await explorer.locator("body").count()) > 0 ? explorer : page;
  const [first, ...others] = (["button", "combobox", "textbox", "tab", "option", "gridcell"] as const).map((role) =>
    place.getByRole(role, { name: new RegExp(`^${name}`) }),
  );
  const control = others.reduce((any, other) => any.or(other), first!);
  await control.filter({ visible: true }).first().click();
}

async function faultsOn({ page }: Device): Promise<string[]> {
  return (await Promise.all(page.frames().map(faultsIn))).flat();
}

/** Leaves out that pages can't be zoomed with two fingers: phones and tablets have larger text of their own. */
async function faultsIn(frame: Frame): Promise<string[]> {
  await frame.evaluate(axe.source);
  const violations = await frame.evaluate(async () => {
    const page = globalThis as unknown as { axe: typeof axe };
    const rules = { "meta-viewport": { enabled: false } };
    return (await page.axe.run({ resultTypes: ["violations"], iframes: false, rules })).violations;
  });
  return violations.flatMap(({ help, nodes }) => nodes.map(({ html }) => `${help}: ${html}`));
}
