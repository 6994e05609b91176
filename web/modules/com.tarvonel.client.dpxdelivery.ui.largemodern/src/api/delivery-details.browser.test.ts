/*
 * Checks how the page treats a section marked for an SLA clock, first with the client's clock
 * parameter off and then with it on, and that adding clocks twice leaves one.
 */
import { afterEach, expect, it } from "vitest";
import { KLOR } from "#lib/utils";
import { clearScreen } from "#modules/com.tarvonel.client.ui.components.modern/src/testing/page";
import { create } from "#toolkit/toolkit";
import { showPage } from "../testing/page-on-screen.ts";

afterEach(clearScreen);

const SECTIONS = [
  { title: "Order", fields: [{ name: "Name" }] },
  { title: "SLA", fields: [{ name: "Deadline" }], detail: { ZAVAZ__Use_For_SLA_Clock__c: true } },
  { title: "Parts <new>", fields: [{ name: "Note" }] },
];

it("has a clock in the place of fields, on devices that show clocks", async () => {
  const open = async (hasClocks: boolean) => {
    // Set before the page is shown, because the parameter is read while the sections are added.
    KLOR.getClient().addApplicationParameter("enable-sla-clock", hasClocks);
    const { page } = await showPage({ sections: SECTIONS });
    const links = [...page.element.querySelectorAll(".klor-nav-link")].map(({ textContent }) => textContent);
    return { page, links };
  };
  const without = await open(false);
  expect(without.links).toEqual(["Order", "Parts <new>"]);
  // The clock section keeps index 1 although it isn't shown, so Parts is still found at 2.
  expect(without.page.__getSection(2)!.element.textContent).toContain("Parts <new>");

  const { page, links } = await open(true);
  expect(links).toEqual(["Order", "SLA", "Parts <new>"]);
  let clocks = 0;
  const createSLAClockView = () => create<never>("klor.label", { text: `Clock ${++clocks}` });
  page.addSLAClocks({ createSLAClockView });
  page.addSLAClocks({ createSLAClockView });
  // If the second call didn't remove the first clock, the text would hold both.
  expect(page.__getSection(1)!.innerElement.textContent).toBe("Clock 2");
});
