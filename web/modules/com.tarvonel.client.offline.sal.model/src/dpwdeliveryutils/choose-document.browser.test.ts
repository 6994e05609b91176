/*
 * Opens the real dialog with twenty documents in a browser, since only there the layout decides
 * whether a button can be reached, and chooses the last one.
 */
import { beforeAll, expect, it, vi } from "vitest";
import { page } from "vitest/browser";
import "#lib/framework";
import { KLOR, packageFields } from "#lib/utils";
import { prepareWidgets } from "#modules/com.tarvonel.client.ui.components.modern/src/testing/page";
import { chooseDocument } from "./choose-document.ts";
import type { TappedStep } from "./tapped-step.ts";

beforeAll(prepareWidgets);

it("offers every document also where an office has more than the screen has room for", async () => {
  // Passes the options on to the real message box, so that the buttons are rendered.
  const ui = { showMessage: (options: object) => void KLOR.Msg.alert(options) };
  vi.spyOn(KLOR, "getCurrentApplication").mockReturnValue({ getApplicationMessageUIHandler: () => ui } as never);
  const availableActions = Array.from({ length: 20 }, (_, index) =>
    packageFields({
      Purpose__c: "OUTPUT DOCUMENT",
      Name__c: `Service report for the customer ${index}`,
      ProcessID__c: `process ${index}`,
    }),
  );
  // Returns the tag itself, which makes `chooseDocument` use its English words, such as "Cancel"
  // below.
  const getDeliveryEngine = () => ({ translate: (tag: string) => tag });
  // Not awaited yet: the promise settles only once a button is clicked.
  const chosen = chooseDocument({ getRoot: () => ({ availableActions, getDeliveryEngine }) } as unknown as TappedStep);
  await expect.element(page.getByRole("button", { name: "Cancel" })).toBeVisible();
  await page.getByRole("button", { name: "customer 19" }).click();
  expect(await chosen).toBe("process 19");
});
