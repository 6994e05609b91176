/** An office puts classes of its own in the place of ours. Whatever they override has to be asked when its moment comes. */
import { afterEach, expect, it } from "vitest";
import { FilledDevice } from "./filled-device.ts";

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
afterEach(() => filled?.throwAway());

it.each(["tablet", "phone"] as const)("asks whatever an office overrides on a %s", async (form) => {
  filled = await FilledDevice.start(form);
  const { device } = filled;
  const { page } = device;
  const button = (name: string) => page.getByRole("button", { name, exact: true }).filter({ visible: true });
  const asked = new Set<string>();
  await page.exposeFunction("noteAsked", (member: string) => void asked.add(member));
  await page.evaluate(
    (overridden) => {
      const { noteAsked } = globalThis as unknown as { noteAsked(member: string): void };
      for (const [member, path] of Object.entries(overridden)) {
        const [, inside, name] = /(.*)\.(.*)/.exec(`com.tarvonel.client.${path}`)!;
        const place = KLOR.Package(inside!);
        place.Class(name!, place[name!] as never, {
          [member](this: { __base(...given: unknown[]): unknown }, ...given: unknown[]) {
            noteAsked(member);
            return this.__base(...given);
          },
        });
      }
    },
    OVERRIDDEN[form] as Record<string, string>,
  );

  if (form === "tablet") {
    await button("Tools").tap();
    await device.takeStep(1, "Troubleshooting");
    await page.getByRole("tab", { name: "Chatter" }).tap();
    await page.getByText("Which oil do you use").waitFor();
  }

  await device.takeStep(1, "Service report");
  await page.locator("[id^=Customer] [onclick]").first().tap();
  const pad = (await page.getByRole("img", { name: "Signature" }).boundingBox())!;
  await page.mouse.move(pad.x + 50, pad.y + 50);
  await page.mouse.down();
  await page.mouse.move(pad.x + 150, pad.y + 90);
  await page.mouse.up();
  await page
    .locator("dialog")
    .getByRole("button", { name: form === "phone" ? "Save" : "Done" })
    .tap();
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
  if (form === "phone") await page.locator(".x-row").filter({ hasText: "WO-00001", visible: true }).tap();
  await expect.poll(() => Object.keys(OVERRIDDEN[form]).filter((member) => !asked.has(member))).toEqual([]);
});
