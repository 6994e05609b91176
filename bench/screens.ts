/*
 * Times how long a screen takes from the request to open it until it is usable, and divides that
 * by the time for drawing its sections again from the data model already loaded. Everything runs
 * in one tablet page, where prepare first puts openScreen and nextFrame on the global object for
 * the later calls. The home page is measured before the order gets more lines and the layout more
 * fields, the edit page afterwards. The typing test comes last, because it stays on the edit page
 * and doesn't go back.
 */
import type { Page } from "playwright-core";
import type { TransactionView } from "#modules/com.tarvonel.client.dpxdelivery.ui.largemodern/src/api";
import type { Measurement } from "./bench.ts";
import { onTablet } from "./device.ts";
import { median } from "./median.ts";
import { giveLines } from "./transactions.ts";

const LINES = 200;
const FIELDS = 40;
/** Milliseconds. People notice when a frame takes longer. */
const SMOOTH = 50;

/**
 * Functions given to page.evaluate lose their surrounding scope, so helpers they share have to be
 * globals of the page.
 */
declare global {
  /** Opens a screen of the work order, and returns it with the time until it could be used. */
  var openScreen: (view: string, process: string) => Promise<{ view: TransactionView; time: number }>;
  var nextFrame: () => Promise<unknown>;
}

/**
 * Opens records on a tablet, compared with the time that their widgets take to draw the same data from memory. The rest is the way
 * to the database and, on the edit page, formulas, after which it shows its values once more.
 */
export function measureScreens(): Promise<Measurement[]> {
  return onTablet(async (page) => {
    await page.evaluate(prepare);
    const home = await median(9, () => page.evaluate(measureOpening, ["home", ""] as const));
    await page.evaluate(giveLines, LINES);
    await page.evaluate(giveFields, FIELDS);
    const edit = await median(9, () => page.evaluate(measureOpening, ["edit", "WO_EDIT"] as const));
    return [
      { name: "home page of a work order from the tap to its last field", ratio: home, goal: 2.5 },
      { name: `edit page with ${FIELDS} fields and ${LINES} lines`, ratio: edit, goal: 2.5 },
      { name: "longest frame while typing in it, against what is felt", ratio: await longestFrame(page), goal: 1 },
    ];
  });
}

function prepare(): void {
  const console = KLOR.getCurrentApplication() as unknown as { getCurrentView(): TransactionView };
  const opener = KLOR.getClient().getServiceInstance("com.tarvonel.client.dpxsearch.platformspecifics")!;
  // An animation callback runs before its frame is painted. The timeout set within it resolves
  // later, when the browser has normally had its turn to paint.
  globalThis.nextFrame = () => new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn)));
  globalThis.openScreen = async (viewId, KLOR_processId) => {
    // Kept to recognise the change: the wait below ends only when another view object has taken
    // its place.
    const before = console.getCurrentView();
    const key = "a0W000000000001EAA";
    const start = performance.now();
    // every tap on a record opens its home through this opener
    if (!KLOR_processId) void opener.showRecord({ key });
    else {
      const options = { KLOR_processId, KLOR_recordId: key };
      before.changeConsoleApp({ app: "dpxdelivery", view: viewId, options });
    }
    // The current view is asked for anew on every pass, since it is replaced during the wait. A
    // new view that still blocks the application doesn't count as usable yet. The time is
    // therefore exact to about one frame.
    while (console.getCurrentView() === before || console.getCurrentView().isApplicationBlocked()) await nextFrame();
    return { view: console.getCurrentView(), time: performance.now() - start };
  };
}

async function measureOpening([viewId, process]: readonly [string, string]): Promise<number> {
  const { view, time } = await openScreen(viewId, process);
  // Gives work that goes on after the opening half a second to end, so that it doesn't fall into
  // the drawing time.
  await new Promise((settled) => setTimeout(settled, 500));

  const { deliveryEngine } = view;
  const model = deliveryEngine.getMetaModel()!;
  const start = performance.now();
  const sections = KLOR.create("dpx.delivery.sections", {
    view,
    deliveryEngine,
    readOnly: viewId === "home",
    model,
  } as never);
  // The sections just built replace the view's own content, and the binding then fills them from
  // the model. Nothing here asks for the record again.
  view.removeAll(true);
  view.add(sections);
  model.getDataModel().executeBinding();
  await nextFrame();
  const drawn = performance.now() - start;

  // Returns to the screen before, so that the next round opens the view anew from there. The pause
  // keeps the way back out of that round's time.
  KLOR.getClient().getServiceInstance("com.tarvonel.client.statemanager")!.back();
  await new Promise((settled) => setTimeout(settled, 300));
  // An opening of 500 ms with 200 ms of drawing gives 2.5, which is just the goal.
  return time / drawn;
}

/** Gives the edit page more fields than anybody would want to fill in. */
async function giveFields(count: number): Promise<void> {
  const { Cache, MetaData, execQuery } = com.tarvonel.client.offline.sal.model.utils;
  const [layout] = await execQuery({ query: "SELECT page_data FROM SFPageLayout WHERE page_layout_id = 'PL_WO_EDIT'" });
  const page = JSON.parse(String(layout!["page_data"]));
  const sections: { fields: { fieldDetail: Record<string, unknown> }[] }[] = page.header.sections;
  const shown = sections.flatMap(({ fields }) =>
    fields.map(({ fieldDetail }) => fieldDetail["ZAVAZ__Field_API_Name__c"]),
  );
  const { fields } = await MetaData.describeObject({ objectName: "ZAVAZ__Service_Order__c" });
  // Fields already on the page are left out, so none appears twice, and so are references to other
  // records.
  const others = fields.filter(({ name, type }) => !shown.includes(name) && type !== "reference");
  // Only the difference is added: with 12 fields shown and a count of 40, the first 28 others. If
  // the object has fewer, the page gets fewer.
  for (const { name, type } of others.slice(0, count - shown.length)) {
    sections.at(-1)!.fields.push({
      fieldDetail: { Id: name, ZAVAZ__Field_API_Name__c: name, ZAVAZ__DataType__c: type, ZAVAZ__Sequence__c: 99 },
    });
  }
  const query = "UPDATE SFPageLayout SET page_data = ? WHERE page_layout_id = 'PL_WO_EDIT'";
  await execQuery({ query, queryBinds: [JSON.stringify(page)] });
  // The layout was changed directly in its table, so copies held in script have to go before the
  // page is opened again.
  Cache.resetAllJSCaches();
}

async function longestFrame(page: Page): Promise<number> {
  // The result is dropped because a live view can't usefully be sent back from the page.
  await page.evaluate(() => openScreen("edit", "WO_EDIT").then(() => undefined));
  const field = page.getByLabel("City");
  await field.click();
  // Not awaited here, since the frames have to be watched while the typing below goes on. The 38
  // characters at 50 ms each take about 1.9 seconds and so fit into the 3 seconds of watching.
  const measuring = page.evaluate(async () => {
    let longest = 0;
    let last = performance.now();
    for (const end = last + 3000; last < end; ) {
      await new Promise(requestAnimationFrame);
      const now = performance.now();
      // The gap between two animation callbacks grows when script holds up the page. A longest gap
      // of 40 ms is returned as 40 / 50 = 0.8.
      longest = Math.max(longest, now - last);
      last = now;
    }
    return longest;
  });
  await page.keyboard.type("Düsternbrooker Weg 20, second entrance", { delay: 50 });
  return (await measuring) / SMOOTH;
}
