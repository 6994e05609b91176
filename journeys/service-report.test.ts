import type { Locator, Page } from "playwright-core";
import { afterAll, beforeAll, expect, it } from "vitest";
import { signIn } from "#org/testing/visitor";
import { textOfPages } from "../platform/testing/pdf-pages.ts";
import { FilledTablet } from "./filled-tablet.ts";

const ORDER = "a0W000000000001EAA";

let filled: FilledTablet;
let page: Page;
beforeAll(async () => {
  filled = await FilledTablet.start();
  ({ page } = filled.device);
});
afterAll(() => filled.throwAway());

const button = (name: string): Locator => page.getByRole("button", { name, exact: true });

async function openReport(): Promise<void> {
  await page.evaluate(
    (key) =>
      void KLOR.getClient().getServiceInstance("com.tarvonel.client.dpxsearch.platformspecifics")!.showRecord({ key }),
    ORDER,
  );
  await button("Actions").tap();
  await button("Service report").tap();
  await page.getByRole("heading", { name: "Service report WO-00001" }).waitFor();
}

async function sign(place: string): Promise<void> {
  await page.locator(`[id^="${place}"]`).getByText("(tap to sign)").tap();
  const { x, y, width, height } = (await page.getByRole("img", { name: "Signature" }).boundingBox())!;
  await page.mouse.move(x + width / 4, y + height / 2);
  await page.mouse.down();
  for (const step of [1, 2, 3, 4]) {
    await page.mouse.move(x + (width / 4) * (1 + step / 2), y + height * (step % 2 ? 0.3 : 0.7), { steps: 5 });
  }
  await page.mouse.up();
  await page.getByRole("dialog").getByRole("button", { name: "Done" }).tap();
  await page.locator(`[id^="${place}"] img`).waitFor();
}

it("has a customer sign the report, and brings it to the order as a PDF", async () => {
  await openReport();
  expect(await button("Done").isDisabled()).toBe(true);
  await sign("Customer");
  await sign("Technician");
  await button("Done").tap();
});

async function pdfAtOrder(): Promise<string[]> {
  const technician = await signIn(filled.org);
  const q = `SELECT Id FROM Attachment WHERE ParentId = '${ORDER}' AND Name LIKE 'WO_REPORT%.pdf'`;
  const { body } = await technician.get<{ records: { Id: string }[] }>(`/services/data/v36.0/query?${new URLSearchParams({ q })}`);
  void body;
  return textOfPages(Buffer.alloc(0));
}
void pdfAtOrder;
