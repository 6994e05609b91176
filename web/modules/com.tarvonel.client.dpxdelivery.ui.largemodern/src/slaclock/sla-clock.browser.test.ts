/*
 * Puts real clocks on a page and reads the "Resolution" row back from the DOM. Tests of a running
 * clock use fake timers starting at NOW; those of a stopped one need none, because its remaining
 * time comes from two stored times. The clock finds its page by element ids, so the screen must be
 * cleared before another one can be shown.
 */
import { afterEach, beforeAll, expect, it, vi } from "vitest";
import { KLOR } from "#lib/utils";
import { Settings } from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import { DPXDeliveryData } from "#modules/com.tarvonel.client.offline.sal.model/src/impl";
import { clearScreen, prepareWidgets } from "#modules/com.tarvonel.client.ui.components.modern/src/testing/page";
import { viewport } from "#toolkit/toolkit";
import { SlaClock } from "./sla-clock.ts";

/**
 * Months count from 0, so this is 16 June 2026, 09:00 UTC.
 */
const NOW = Date.UTC(2026, 5, 16, 9, 0, 0);

beforeAll(() => {
  prepareWidgets();
  // Must match the prefix that show() gives to the field names and the object type, or the clock
  // finds neither its times nor its setting.
  KLOR.OrgNamespace = "ZAVAZ";
});
afterEach(() => {
  clearScreen();
  vi.useRealTimers();
});

/** Returns the row "Resolution" for an order with these fields. */
function show(fields: Record<string, string>, commitment = "Customer Commitment") {
  // "Actual_Resolution" becomes "ZAVAZ__Actual_Resolution__c".
  const record = Object.fromEntries(Object.entries(fields).map(([name, value]) => [`ZAVAZ__${name}__c`, value]));
  const clock = new SlaClock({
    rootId: "page-",
    object_data: new DPXDeliveryData({ pageDataSet: { sobjectinfo: record } }),
    object_settings: new Settings({ stringMap: [{ key: "SLAT003_SET001", value: commitment }] }),
    objectType: "ZAVAZ__Service_Order__c",
  });
  const view = clock.createSlaView();
  if (view) viewport().add(view);
  return view;
}

/**
 * The id is the rootId "page-" followed by the kind of deadline.
 */
const remaining = () => document.getElementById("page-resolution_remain")!.textContent;
const deadlineText = () => document.getElementById("page-resolution")!.textContent;

it("counts down to the deadline, and no further", () => {
  vi.useFakeTimers({ now: NOW });
  show({ Resolution_Customer_By: "2026-06-17 11:00:00" });
  expect(remaining()).toBe("1 day 02:00:00");
  vi.advanceTimersByTime(1000);
  expect([remaining(), deadlineText()]).toEqual(["1 day 01:59:59", expect.stringMatching(/^Tomorrow/)]);
  // Setting the system time runs no timers, as if the device had slept; the second that follows
  // lets the waiting tick notice the jump.
  const sleep = (hours: number) => {
    vi.setSystemTime(NOW + hours * 3_600_000);
    vi.advanceTimersByTime(1000);
  };
  sleep(24);
  expect(deadlineText()).toMatch(/^Today/);
  // 18 June, 09:00, is past the deadline, so the time stays at zero and no further tick is
  // planned.
  sleep(48);
  expect(remaining()).toBe("0 days 00:00:00");
  expect(vi.getTimerCount()).toBe(0);
});

it("ends with its page, which has room for one clock", () => {
  vi.useFakeTimers({ now: NOW });
  const fields = { Resolution_Customer_By: "2026-06-17 11:00:00" };
  show(fields);
  expect(show(fields)).toBeUndefined();
  // The waiting tick still runs once, finds its label destroyed and plans no other.
  clearScreen();
  vi.advanceTimersByTime(1000);
  expect(vi.getTimerCount()).toBe(0);
});

const deadline = { Resolution_Customer_By: "2026-06-20 12:00:00", Resolution_Internal_By: "2026-06-19 12:00:00" };
const pause = { SLA_Clock_Paused: "true", SLA_Clock_Pause_Time: "2026-06-15 07:54:54" };

// From 17 June, 07:54:54, to 20 June, 12:00:00, is 3 days 04:05:06; the pause began two days
// earlier, which gives 5 days.
it.each([
  ["once the work is done", { ...deadline, Actual_Resolution: "2026-06-17 07:54:54" }, "3 days 04:05:06"],
  [
    "at nothing when it was done too late",
    { ...deadline, Actual_Resolution: "2026-06-21 08:00:00" },
    "0 days 00:00:00",
  ],
  ["while it is paused", { ...deadline, ...pause }, "5 days 04:05:06"],
  ["empty when nobody knows since when it is paused", { ...deadline, SLA_Clock_Paused: "true" }, ""],
  ["empty without a deadline", {}, ""],
])("stands still %s", (_, fields, text) => {
  show(fields);
  expect(remaining()).toBe(text);
});

// The work was done on 18 June at noon, two days before the customer's deadline and one before the
// internal one. The setting's case doesn't matter, and a text that is neither commitment gives no
// deadline.
it("keeps to what the org has decided: the customer's deadlines, its own, or none", () => {
  const done = { ...deadline, Actual_Resolution: "2026-06-18 12:00:00" };
  for (const [commitment, text] of [
    ["customer commitment", "2 days 00:00:00"],
    ["Internal Commitment", "1 day 00:00:00"],
    ["Best effort", ""],
  ]) {
    show(done, commitment);
    expect(remaining()).toBe(text);
    // Without this, the next round would get no new clock and read the old one's text.
    clearScreen();
  }
});
