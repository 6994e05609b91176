/*
 * Drives the date, date-time and calendar fields in a real browser and compares what a user sees
 * with what is stored. Two clocks matter: the device's zone, which the browser emulates, and the
 * user's zone, which DatetimeUtil holds. Date-times are stored in UTC and shown on the user's
 * clock, while plain days are stored as they are. A typical test shows a field, acts on its text
 * or its picker, confirms with the done button and reads getValue. Both clocks outlive a test, so
 * they are put back after each one.
 */
import { afterEach, beforeAll, describe, expect, it, vi } from "vitest";
import { cdp, page, userEvent } from "vitest/browser";
import { DatetimeUtil } from "#lib/datetimeutils";
import type { KLORDateTimePicker } from "#toolkit/shared/form/calendar-picker";
import { openPicker } from "#toolkit/testing/pointers";
import { clearScreen, prepareWidgets, show } from "../testing/page.ts";

beforeAll(prepareWidgets);
afterEach(async () => {
  clearScreen();
  await deviceIn("");
  DatetimeUtil.setTimezone("UTC");
});

/** Sets the device's time zone. An empty id restores the machine's own. */
const deviceIn = (timezoneId: string) => cdp().send("Emulation.setTimezoneOverride" as never, { timezoneId } as never);
/**
 * The attribute counts months from 1 and has no leading zeros, as in 2026-2-15. A day that the
 * current month doesn't draw gives null despite the assertion, so the calendar must show the right
 * month first.
 */
const dayIn = (calendar: Element, day: string) => calendar.querySelector<HTMLElement>(`td[datetime="${day}"]`)!;

describe("dates and times", () => {
  it.each(["Pacific/Auckland", "America/Los_Angeles", "UTC"])("are the same after a round trip in %s", (zone) => {
    DatetimeUtil.setTimezone(zone);
    const moment = show("klor.field.datetime", { value: "2010-02-01 22:12:27" });
    const day = show("klor.field.date", { value: "2010-02-01" });
    // Done without any choice still writes the picker's reading back. It counts in whole minutes,
    // so 22:12:27 returns as 22:12:00.
    for (const field of [moment, day]) field.getPicker().onDoneButtonTap();
    expect([moment.getValue(), day.getValue()]).toEqual(["2010-02-01 22:12:00", "2010-02-01"]);
    expect(day.__input.value).toBe(
      DatetimeUtil.getFormattedDatetime("2010-02-01", DatetimeUtil.getDefaultDateFormat()),
    );
  });

  it.each(["klor.field.datetime", "klor.field.date"] as const)(
    "stay in a %s when others count on with them",
    (type) => {
      const field = show(type, { value: new Date(2026, 4, 5), returnType: "date" });
      const date = field.getValue() as Date;
      // This changes the Date object in place. If the field handed out the object that it keeps,
      // its own value would move to 12 May unnoticed.
      date.setDate(12);
      expect([field.getValue(), field.isDirty()]).toEqual([new Date(2026, 4, 5), false]);
    },
  );

  // In 1900 local clocks were off by odd amounts: Paris was 9 minutes 21 seconds ahead of
  // Greenwich. A careless conversion could slip to the last day of 1899.
  it.each(["Europe/Paris", "Asia/Kolkata"])("are the stored day also where %s had a clock of its own", async (zone) => {
    await deviceIn(zone);
    const field = show("klor.field.date", { value: "1900-01-01", format: "D.M.YYYY" });
    expect([field.__input.value, field.getValue()]).toEqual(["1.1.1900", "1900-01-01"]);
  });

  // Berlin sets its clock back from 03:00 to 02:00 at 01:00 UTC on this day, so 00:30 and 01:30
  // UTC both read 02:30. The text can't tell them apart, and the picker must remember which one it
  // was given: with 45 typed, 00:30 becomes 00:45 and not 01:45.
  it.each(["00", "01"])(
    "keep the one of two equal hours that they are in, also with other minutes: %s",
    async (hour) => {
      await deviceIn("Europe/Berlin");
      DatetimeUtil.setTimezone("Europe/Berlin");
      const field = show("klor.field.datetime", { value: `2026-10-25 ${hour}:30:20` });
      expect(field.__input.value).toContain("02:30");
      const picker = field.getPicker() as KLORDateTimePicker;
      picker.onDoneButtonTap();
      expect(field.getValue()).toBe(`2026-10-25 ${hour}:30:00`);
      field.showPicker();
      await userEvent.fill(picker.getMinutesField().__input, "45");
      picker.onDoneButtonTap();
      expect(field.getValue()).toBe(`2026-10-25 ${hour}:45:00`);
    },
  );

  // Typed text may lack zeros and the century: 3.6.09 is stored as 2009-06-03. In the second row
  // 2:45 occurs twice on that day; the field held 01:30 UTC, the later 2:30, so 01:45 UTC is
  // meant.
  it.each([
    ["klor.field.date", "2026-12-30", "3.6.09", "2009-06-03", "03.06.2009"],
    ["klor.field.datetime", "2026-10-25 01:30:00", "25.10.2026 2:45", "2026-10-25 01:45:00", "25.10.2026 02:45"],
    ["klor.field.date", "2026-12-30", "", undefined, ""],
  ] as const)(
    "are typed into a %s of %s as the technician writes them: %s",
    async (type, value, typed, stored, shown) => {
      DatetimeUtil.setTimezone("Europe/Berlin");
      const format = type === "klor.field.date" ? "DD.MM.YYYY" : "DD.MM.YYYY HH:mm";
      const field = show(type, { value, format });
      const heard = vi.fn();
      field.on("change", () => heard(field.getValue()));
      await userEvent.click(field.__input);
      expect(field.isChoosing).toBe(false);
      await userEvent.fill(field.__input, typed);
      expect(field.getValue()).toBe(stored); // at once: the battery may be empty before somebody leaves the field
      await userEvent.tab();
      // The value follows the typing, but the change event waits until the field is left and then
      // comes once.
      expect([field.__input.value, heard.mock.calls]).toEqual([shown, [[stored]]]);
    },
  );

  // Two digits such as 45 are read as 1945, so 2040 drawn as 40 would not lead back to the same
  // year and gets all four digits. 27 is clear enough to stay short.
  it("show the century where two digits could mean another", async () => {
    const field = show("klor.field.date", { value: "2040-12-31", format: "M/D/YY" });
    expect(field.__input.value).toBe("12/31/2040");
    for (const [typed, shown] of [
      ["5/6/45", "5/6/1945"],
      ["5/6/27", "5/6/27"],
    ] as const) {
      field.setValue("");
      await userEvent.click(field.__input);
      await userEvent.fill(field.__input, typed);
      await userEvent.tab();
      expect(field.__input.value).toBe(shown);
    }
  });

  it("stay as they are typed while they are none, and count as wrong", async () => {
    const field = show("klor.field.date", { value: "2026-12-30", format: "DD.MM.YYYY" });
    field.focus();
    await userEvent.fill(field.__input, "31.6.2009");
    await userEvent.tab();
    // 31 June doesn't exist, so the text stays for correction while the value is undefined. Keys
    // that open and leave the picker may not replace it; an empty value set from outside ends the
    // error.
    const state = () => [field.__input.value, field.getIsInvalid(), field.isChoosing, field.getValue()];
    expect(state()).toEqual(["31.6.2009", true, true, undefined]);
    field.focus();
    await userEvent.keyboard("{ArrowDown}{Escape}");
    expect(state()).toEqual(["31.6.2009", true, true, undefined]);
    field.setValue("");
    expect(state()).toEqual(["", false, false, undefined]);
  });

  it("are chosen beside the text, too, or by key", async () => {
    const field = show("klor.field.date", { value: "2026-12-30" });
    const { width, height } = field.inputElement.getBoundingClientRect();
    await userEvent.click(field.inputElement, { position: { x: width - 20, y: height / 2 } });
    expect(field.getPicker().isHidden()).toBe(false);
    // Escape closes the picker and Enter opens it again. PageUp goes back a month to 2026-11-30,
    // Shift with PageUp a year to 2025-11-30, and ArrowRight a day to 2025-12-01.
    await userEvent.keyboard("{Escape}{Enter}{PageUp}{Shift>}{PageUp}{/Shift}{ArrowRight}{Enter}");
    field.getPicker().onDoneButtonTap();
    expect(field.getValue()).toBe("2025-12-01");
  });

  it("are chosen day and time apart, on the user's clock", async () => {
    // Kolkata is 5:30 ahead of UTC, so 04:30 reads 10:00 AM. An hour of 12 with AM means midnight,
    // and 15 February 00:00 there is 14 February 18:30 in UTC.
    DatetimeUtil.setTimezone("Asia/Kolkata");
    const field = show("klor.field.datetime", { value: "2026-01-31 04:30:00", format: "YYYY-MM-DD h:mm A" });
    expect(field.__input.value).toBe("2026-01-31 10:00 AM");
    await openPicker(field);
    const picker = field.getPicker() as KLORDateTimePicker;
    await userEvent.click(picker.element.querySelector(".goto-nextmonth")!);
    await userEvent.click(dayIn(picker.element, "2026-2-15"));
    await userEvent.fill(picker.getHoursField().__input, "12");
    await userEvent.click(picker.getMinutesField().__input);
    await userEvent.click(picker.element.querySelector(".x-main-button")!);
    await vi.waitFor(() => expect(field.__input.value).toBe("2026-02-15 12:00 AM"));
    expect(field.getValue()).toBe("2026-02-14 18:30:00");
  });

  it("are typed on Arabic keyboards, too", async () => {
    const field = show("klor.field.datetime", { value: "2026-01-31 04:30:00" });
    await openPicker(field);
    const picker = field.getPicker() as KLORDateTimePicker;
    await userEvent.click(picker.getMinutesField().__input);
    await userEvent.keyboard("٤٧");
    picker.onDoneButtonTap();
    expect(field.getValue()).toBe("2026-01-31 04:47:00");
  });

  it("don't double a digit that an Arabic keyboard composes", async () => {
    const field = show("klor.field.datetime", { value: "2026-01-31 04:30:00" });
    await openPicker(field);
    const { __input: input } = (field.getPicker() as KLORDateTimePicker).getMinutesField();
    await userEvent.click(input);
    // An input method shows a digit as a composition first and commits it afterwards. Converting
    // it at both moments would leave 44.
    const compose = { text: "٤", selectionStart: 1, selectionEnd: 1 };
    await cdp().send("Input.imeSetComposition" as never, compose as never);
    await cdp().send("Input.insertText" as never, { text: "٤" } as never);
    expect(input.value).not.toBe("44");
  });

  it("keep the time that was typed on a day whose spring skips it, once another day is chosen", async () => {
    await deviceIn("Europe/Berlin");
    DatetimeUtil.setTimezone("Europe/Berlin");
    const field = show("klor.field.datetime", { value: "2026-03-29 08:30:00" });
    await openPicker(field);
    const picker = field.getPicker() as KLORDateTimePicker;
    // On this day Berlin's clock jumps from 02:00 to 03:00, so 02:45 is missing. The picker has to
    // keep hour and minute as typed, not a moment moved past the gap: on 30 March 02:45 exists and
    // is 00:45 UTC.
    await userEvent.fill(picker.getHoursField().__input, "2");
    await userEvent.fill(picker.getMinutesField().__input, "45");
    await userEvent.click(dayIn(picker.element, "2026-3-30"));
    picker.onDoneButtonTap();
    expect(field.getValue()).toBe("2026-03-30 00:45:00");
  });

  it("take both parts of a time that was typed into emptied fields", async () => {
    const field = show("klor.field.datetime", { value: "2026-01-31 04:30:00" });
    await openPicker(field);
    const picker = field.getPicker() as KLORDateTimePicker;
    // Without hours there is no full time while the minutes are typed. The 45 must survive until
    // the 7 completes it.
    await userEvent.clear(picker.getHoursField().__input);
    await userEvent.fill(picker.getMinutesField().__input, "45");
    await userEvent.fill(picker.getHoursField().__input, "7");
    await userEvent.click(picker.getMinutesField().__input);
    picker.onDoneButtonTap();
    expect(field.getValue()).toBe("2026-01-31 07:45:00");
  });

  it("are taken as typed from a finger that taps while the hand that holds the device lets go", async () => {
    const field = show("klor.field.datetime", { value: "2026-01-31 04:30:00" });
    await openPicker(field);
    const picker = field.getPicker() as KLORDateTimePicker;
    await userEvent.fill(picker.getMinutesField().__input, "45");
    const done = picker.element.querySelector(".x-main-button")!;
    const { x, y } = done.getBoundingClientRect();
    // The hand's release comes between the finger's press and release, so a tap must be followed
    // by its pointerId. Dispatched events don't move the focus by themselves either: the 45 has to
    // be taken while its field may still have it.
    const [hand, finger] = [1, 2];
    const touch = (type: string, pointerId: number, clientX = x + 9) =>
      done.dispatchEvent(new PointerEvent(type, { pointerId, clientX, clientY: y + 9, bubbles: true }));
    touch("pointerdown", finger);
    touch("pointerup", hand, 0);
    touch("pointerup", finger);
    await vi.waitFor(() => expect(field.getValue()).toBe("2026-01-31 04:45:00"));
  });

  it("begin on the user's today, though the device is a day ahead", async () => {
    // Kiritimati is 14 hours ahead of UTC and Pago Pago 11 behind. These 25 hours put the device
    // at least one calendar day ahead whenever the test runs.
    await deviceIn("Pacific/Kiritimati");
    DatetimeUtil.setTimezone("Pacific/Pago_Pago");
    const field = show("klor.field.date");
    await openPicker(field);
    const picker = field.getPicker() as KLORDateTimePicker;
    const marked = picker.element.querySelector(".today")!;
    expect(marked.matches(".selected")).toBe(true);
    picker.onDoneButtonTap();
    expect(field.getValue()).toBe(DatetimeUtil.getCurrentDatetime("YYYY-MM-DD"));
  });

  it("are found in other months by key", async () => {
    const { element } = show("klor.field.calendar", { value: new Date(2026, 0, 31) });
    element.querySelector<HTMLElement>(".goto-nextmonth")!.focus();
    // The second Enter works if the button still has the focus after the first has changed the
    // month.
    await userEvent.keyboard("{Enter}{Enter}");
    expect(element.textContent).toContain("March 2026");
  });

  it("are a few taps away, also those of long ago", async () => {
    const field = show("klor.field.date", { value: "2026-12-30" });
    await openPicker(field);
    await userEvent.click(field.getPicker().element.querySelector(".goto-month")!);
    for (const name of ["2009", "Jun"]) await userEvent.click(page.getByRole("radio", { name }));
    await userEvent.click(dayIn(field.getPicker().element, "2009-6-3"));
    field.getPicker().onDoneButtonTap();
    expect(field.getValue()).toBe("2009-06-03");
    await userEvent.keyboard(
      "{Enter}{Shift>}{Tab}{Tab}{/Shift}{Enter}{PageUp}{ArrowUp}{Enter}{Tab}{ArrowLeft}{Enter}{Enter}",
    );
    field.getPicker().onDoneButtonTap();
    expect(field.getValue()).toBe("1979-05-01");
  });

  it("are not taken while the time is incomplete, nor when the picker is left", async () => {
    const field = show("klor.field.datetime", { value: "2026-01-31 04:30:00" });
    await openPicker(field);
    const picker = field.getPicker() as KLORDateTimePicker;
    await userEvent.clear(picker.getMinutesField().__input);
    picker.onDoneButtonTap();
    expect(document.querySelector(".x-message")?.textContent).toContain("Hours/minutes field is invalid");
    // Leaving by Escape stores nothing, so the value keeps its 30 minutes.
    await userEvent.keyboard("{Escape}{Escape}");
    await expect.poll(() => picker.isHidden()).toBe(true);
    expect(field.getValue()).toBe("2026-01-31 04:30:00");
  });
});

describe("a month", () => {
  // February 2015 starts on a Sunday and fills four weeks exactly. March 2016 starts on a Tuesday:
  // with weeks from Sunday, 2 days before and 2 after its 31 make 5 rows of 7; with weeks from
  // Monday it is 1 and 3.
  it.each([
    ["2015-02-10", 0, 4, 0, 0],
    ["2016-03-10", 0, 5, 2, 2],
    ["2016-03-10", "1", 5, 1, 3],
  ])("of %s that begins its weeks on day %s has %i of them", (value, weekstart, weeks, before, after) => {
    const calendar = show("klor.field.calendar", { value: DatetimeUtil.parseDateOnly(value), weekstart });
    const count = (selector: string) => calendar.element.querySelectorAll(selector).length;
    expect([count("tbody tr"), count(".prevmonth"), count(".nextmonth"), count(".selected")]).toEqual([
      weeks,
      before,
      after,
      1,
    ]);
  });

  it("leads on to its neighbours and back, and refuses days outside its limits", async () => {
    const calendar = show("klor.field.calendar", { value: new Date(2016, 2, 10), minDate: new Date(2016, 2, 5, 12) });
    const heard = vi.fn();
    calendar.on("change", (_calendar, previous: Date, next: Date) => heard(previous.getDate(), next.getDate()));
    // 4 March lies before the minimum and causes no change event. 1 April is drawn in March's last
    // row, and taking it moves the calendar to April, which is why one step further shows May.
    dayIn(calendar.element, "2016-3-4").click();
    await userEvent.click(dayIn(calendar.element, "2016-4-1"));
    expect(heard.mock.calls).toEqual([[10, 1]]);
    await userEvent.click(calendar.element.querySelector(".goto-nextmonth")!);
    expect(calendar.element.textContent).toContain("May 2016");
  });
});
