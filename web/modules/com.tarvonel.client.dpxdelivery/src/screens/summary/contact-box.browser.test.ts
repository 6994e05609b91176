/*
 * Shows the contact box in a real browser page and checks which buttons it offers, which number a
 * tap passes on and what it shows for a contact without a name. `showAnna` sets the device's
 * platform, creates the box and collects the numbers given to the call handler. The screen is
 * cleared after each test, and within a test before a second box is shown.
 */
import { afterEach, beforeAll, expect, it } from "vitest";
import { page } from "vitest/browser";
import { KLOR } from "#lib/utils";
import { clearScreen, prepareWidgets, show } from "#modules/com.tarvonel.client.ui.components.modern/src/testing/page";
import { define } from "#toolkit/toolkit";
import { DeliveryContactBox } from "./contact-box.ts";
import type { PhoneNumber } from "./requests.ts";

const MOBILE = { label: "Mobile Phone", value: "+49 170 5550111" };
const PHONE = { label: "Phone", value: "+49 431 5550111" };

beforeAll(() => {
  prepareWidgets();
  define("test.DeliveryContactBox", "dpx.delivery.contactbox", DeliveryContactBox);
});
afterEach(clearScreen);

/**
 * The platform has to be set before `setValue`, which reads it to decide on the buttons. The
 * returned array is filled later, whenever the handler runs.
 */
function showAnna(phoneContacts: PhoneNumber[], platform = "Android") {
  KLOR.getClient().addApplicationParameter("device-info", { "device-platform": platform });
  const called: string[] = [];
  const box = show("dpx.delivery.contactbox", { telHandler: (phone: string) => called.push(phone) });
  box.setValue({ Id: "003", Name: "Anna Brandt", phoneContacts });
  return called;
}

/**
 * `getByRole` leaves out hidden elements by default, so this lists just the buttons that a
 * technician could tap.
 */
const buttons = () =>
  page
    .getByRole("button")
    .elements()
    .map((button) => button.ariaLabel);

it.each([
  ["Android", ["Message", "Call"]],
  ["iOS", ["Message"]],
  ["Windows", ["Call"]],
])("offers what a device with %s can do", (platform, offered) => {
  showAnna([PHONE], platform);
  expect(buttons()).toEqual(offered);
});

it("calls the only number at once, and asks where there are several, also more than fit on the screen", async () => {
  const called = showAnna([PHONE]);
  await page.getByRole("button", { name: "Call" }).click();
  await expect.poll(() => called).toEqual([PHONE.value]);
  clearScreen();

  // The values have to differ, since the popup finds the choice by its value.
  const others = Array.from({ length: 20 }, (_, at) => ({ label: "Other Phone", value: `+49 431 55502${at}` }));
  const chosen = showAnna([MOBILE, ...others]);
  await page.getByRole("button", { name: "Call" }).click();
  // A cancelled choice must not reach the handler: the popup opens twice, but a single number is
  // expected at the end.
  await page.getByRole("button", { name: "Cancel" }).click();
  await page.getByRole("button", { name: "Call" }).click();
  await page.getByRole("button", { name: MOBILE.value }).click();
  await expect.poll(() => chosen).toEqual([MOBILE.value]);
});

it("is nobody without a name, and has nothing to tap without a number", () => {
  showAnna([]);
  expect(buttons()).toEqual([]);
  clearScreen();
  show("dpx.delivery.contactbox").setValue({});
  expect(document.querySelector(".dpx-readonly-label")!.textContent).toBe("Not Entered");
});
