/** An office puts classes of its own in the place of ours. Whatever they override has to be asked when its moment comes. */
import { afterEach, expect, it } from "vitest";
import { FilledDevice } from "./filled-device.ts";

/**
 * Members that tablet and phone have in common, spread into both lists below. The paths lack the
 * leading "com.tarvonel.client.", which is put in front when the classes are looked up.
 */
const REPORTS = {
  captureHtmlSignature: "offline.sal.model.dpxopdocdeliveryutils.Utils",
  onCaptureHtmlSignatureComplete: "offline.sal.model.dpxopdocdeliveryutils.Utils",
  finalizeRemote: "offline.sal.model.dpxopdocdeliveryutils.Utils",
};

/** The members, with their classes. */
const OVERRIDDEN = {
  tablet: {
    searchTapHandler: "dpxsearchdelivery.ui.largemodern.api.ResultsView",
    fireSearch: "dpxsearchdelivery.ui.largemodern.api.ResultsView",
    performSearch: "dpxsearchdelivery.ui.largemodern.api.ResultsView",
    mergeResults: "dpxsearchdelivery.ui.largemodern.api.ResultsView",
    handleSearchResults: "dpxsearchdelivery.ui.largemodern.api.ResultsView",
    updateResultGridTitle: "dpxsearchdelivery.ui.largemodern.api.ResultsView",
    getProgramInformation: "toolspages.ui.largemodern.homeview.HomeView",
    checkConnectivity: "troubleshootdelivery.ui.largemodern.api.TroubleshootHomeView",
    enableTroubleShootFeatures: "troubleshootdelivery.ui.largemodern.api.TroubleshootHomeView",
    createSignatureButtons: "dpxopdocdelivary.ui.largemodern.opdocview.OPDocView",
    addReplaceCapturedSignature: "dpxopdocdelivary.ui.largemodern.opdocview.OPDocView",
    removeSignatureButtons: "dpxopdocdelivary.ui.largemodern.opdocview.OPDocView",
    save: "dpxopdocdelivery.ui.largemodern.api.KLORSignatureDialog",
    ...REPORTS,
  },
  phone: {
    searchChanged: "dpxsearchdelivery.ui.phone.api.ResultsView",
    performSearch: "dpxsearchdelivery.ui.phone.api.ResultsView",
    buildSearchResultsData: "dpxsearchdelivery.ui.phone.api.ResultsView",
    setResultCountMessage: "dpxsearchdelivery.ui.phone.api.ResultsView",
    onSearchResultSelect: "dpxsearchdelivery.ui.phone.api.ResultsView",
    createSignatureButtons: "dpxopdocdelivary.ui.phone.opdocview.OPDocView",
    addReplaceCapturedSignature: "dpxopdocdelivary.ui.phone.opdocview.OPDocView",
    removeSignatureButtons: "dpxopdocdelivary.ui.phone.opdocview.OPDocView",
    save: "dpxopdocdelivery.ui.phone.api.KLORSignatureDialog",
    ...REPORTS,
  },
};

let filled: FilledDevice | undefined;
// Each test starts a device of its own, because the overrides stay in the page. The `?.` covers a
// start that failed before there was one.
afterEach(() => filled?.throwAway());

// Puts a subclass over each listed member that notes the call and passes it on, then walks through
// troubleshooting, signing and searching as a user would. In the end each member of the form's
// list has to have been asked, so a new entry there needs a step here that leads to it.
it.each(["tablet", "phone"] as const)("asks whatever an office overrides on a %s", async (form) => {
  filled = await FilledDevice.start(form);
  const { device } = filled;
  const { page } = device;
  const button = (name: string) => page.getByRole("button", { name, exact: true }).filter({ visible: true });
  const asked = new Set<string>();
  // Has to be exposed before the overrides are made, since they pick the function up from the
  // page's global object.
  await page.exposeFunction("noteAsked", (member: string) => void asked.add(member));
  await page.evaluate(
    (overridden) => {
      const { noteAsked } = globalThis as unknown as { noteAsked(member: string): void };
      for (const [member, path] of Object.entries(overridden)) {
        // The first group is greedy, so the split falls at the last dot:
        // "com.tarvonel.client.toolspages.ui.largemodern.homeview.HomeView" gives the package up
        // to "homeview" and the name "HomeView".
        const [, inside, name] = /(.*)\.(.*)/.exec(`com.tarvonel.client.${path}`)!;
        const place = KLOR.Package(inside!);
        // The class is read from its package anew in each round. Where several members share one
        // class, each override therefore builds on the one before, and none is lost.
        place.Class(name!, place[name!] as never, {
          [member](this: { __base(...given: unknown[]): unknown }, ...given: unknown[]) {
            noteAsked(member);
            // Arguments and result are handed through, so the screens behave as they do without
            // the override.
            return this.__base(...given);
          },
        });
      }
    },
    OVERRIDDEN[form] as Record<string, string>,
  );

  // Only the tablet's list has members of the tools and troubleshooting screens.
  if (form === "tablet") {
    await button("Tools").tap();
    await device.takeStep(1, "Troubleshooting");
    await page.getByRole("tab", { name: "Chatter" }).tap();
    await page.getByText("Which oil do you use").waitFor();
  }

  await device.takeStep(1, "Service report");
  await page.locator("[id^=Customer] [onclick]").first().tap();
  // The box is measured once the dialog is open, as the stroke is given in coordinates of the
  // page.
  const pad = (await page.getByRole("img", { name: "Signature" }).boundingBox())!;
  await page.mouse.move(pad.x + 50, pad.y + 50);
  await page.mouse.down();
  // The stroke goes 100 to the right and 40 down, so that there is something to save.
  await page.mouse.move(pad.x + 150, pad.y + 90);
  await page.mouse.up();
  await page
    .locator("dialog")
    .getByRole("button", { name: form === "phone" ? "Save" : "Done" })
    .tap();
  // The signature has to be in the report before the report is closed.
  await page.locator("[id^=Customer] img").waitFor();
  await button("Done").tap();
  await page.getByText("In Progress", { exact: true }).filter({ visible: true }).waitFor();

  if (form === "phone") await button("Menu").tap();
  await button("Search").tap();
  await page.locator(".klor-list .x-row").filter({ hasText: "Work Orders", visible: true }).tap();
  if (form === "tablet") {
    await page.getByText("Tap on the titles").waitFor();
    await page.keyboard.press("Escape"); // the tip covers the search
  }
  const term = page.getByPlaceholder("Search").filter({ visible: true });
  await term.fill("WO-00001");
  await term.press("Enter");
  // The phone's list includes the handler for choosing a result, so one has to be tapped. The
  // tablet's list has no such member.
  if (form === "phone") await page.locator(".x-row").filter({ hasText: "WO-00001", visible: true }).tap();
  // Comparing the members that are still missing makes a failure name them. It is polled, because
  // the notes reach the test from the page with a delay.
  await expect.poll(() => Object.keys(OVERRIDDEN[form]).filter((member) => !asked.has(member))).toEqual([]);
});

// Creates parts of the explorer by name, with just the few settings another module would pass, and
// compares what they answer. Afterwards it uses the explorer by hand, to see that the parts made
// here are told of the chosen record and of a new location.
it("creates the explorer's parts for other modules from what these know, and asks them for records and changes", async () => {
  filled = await FilledDevice.start("laptop");
  const { explorer, page } = filled.device;
  const row = (name: string) => explorer.locator(".explorer-tree .x-rows > .x-row").filter({ hasText: name });
  await filled.device.takeStep(3, "Open tree view");
  await row("Seal Kit").waitFor();
  const made = await explorer.locator("body").evaluate(() => {
    type Made = Record<string, (...given: unknown[]) => unknown>;
    const create = (name: string, settings: object) =>
      KLOR.create<Made>(`com.tarvonel.client.asterwell.${name}`, settings);
    const { meta, home } = (
      KLOR.getCurrentApplication() as unknown as { getRootContainer(): Explorer }
    ).getRootContainer();
    interface Explorer {
      meta: object;
      home: { tree: { parent: Made } };
    }
    const { tree } = home;
    const contentarea = tree.parent;
    const seen: string[] = [];
    // The list goes on the global object, so that the later calls from the test can still read it.
    Object.assign(globalThis, { seen });
    const { addToTree } = contentarea;
    // Wraps the method on this one object. The call is noted and then carried out, so the tree
    // still gets its new row.
    contentarea["addToTree"] = (...given) => {
      seen.push("addToTree");
      return addToTree!.apply(contentarea, given);
    };
    // The title setter notes what it is given. Choosing "Filling Hall" in the tree later puts that
    // name into `seen`.
    create("record.Record", { tree, meta, parentPanelContext: { setTitle: (title: string) => seen.push(title) } });
    // The office's answer is bound before the search is started below, or the event would find
    // nobody to reply.
    com.tarvonel.client.asterwell.impl.EventBus.getInstance().bind("ASTERWELL.OFFICE_FIND", ({ data }) => {
      const { context, handler } = (data as { request: { context: object; handler(rows: object[]): void } }).request;
      handler.call(context, [{ Id: "1", Name: "Found by the office" }]);
    });
    create("objectsearch.ObjectSearch", { objectName: "Product2", mvcEvent: "OFFICE_FIND" })["find"]!();

    const fieldOf = (name: string, value: string, settings = {}) => {
      const binding: { setter?(value: string): void; getter?(): unknown } = {};
      const fld = { getBinding: () => binding, register() {}, getListOfValues: () => [{ label: "One", value: "1" }] };
      create(`ui.comps.${name}`, { fld, meta, ...settings });
      binding.setter!(value);
      return binding.getter!();
    };
    return [
      create("actions.Actions", { meta, contentarea })["getContentArea"]!() === contentarea,
      create("ibToolBar.ToolBarItems", { meta, contentarea })["isHidden"]!(),
      create("record.DataRecord", { r: { Name: "Pump" } })["pull"]!("Name"),
      fieldOf("PicklistField", "1"),
      fieldOf("RecordTypeField", "012", { recordTypeMappings: [{ name: "Part", recordTypeId: "012" }] }),
      fieldOf("DatetimeField", "2016-05-01T15:30:00.000+0000"),
    ];
  });
  // The values follow the order of the list above. The date has to come back in the very notation
  // it was set in.
  expect(made).toEqual([true, false, "Pump", "1", "012", "2016-05-01T15:30:00.000+0000"]);
  // The row exists only in the answer of the handler bound above, so seeing it proves that the
  // search asked the office.
  await explorer.getByText("Found by the office").waitFor();
  await page.keyboard.press("Escape");

  const seen = () => explorer.locator("body").evaluate(() => (globalThis as unknown as { seen: string[] }).seen);
  await row("Filling Hall").click();
  // Polled, since the record's title may be set some time after the click.
  await expect.poll(seen).toContain("Filling Hall");
  await explorer.getByRole("button", { name: "Actions", exact: true }).click();
  await explorer.getByRole("menuitem", { name: "Add New Location" }).click();
  await row("New Location").waitFor();
  // No polling is needed: the row waited for above is the result of the noted call.
  expect(await seen()).toContain("addToTree");
});
