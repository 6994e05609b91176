/*
 * Checks what the form fields return, report and show, each in a real page. A first table covers
 * how settings become values, and the tests after it follow changes from typing, from code and
 * from a picker. The test of a whole form binds a record to its editors and makes sure that
 * showing and committing it alters nothing. The remaining tests deal with fields in their
 * read-only state and with a signature pad.
 */
import { afterEach, beforeAll, expect, it, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import type { Event } from "#lib/api";
import { KLOR } from "#lib/utils";
import { KLORModel } from "#toolkit/shared/data/lists";
import type { Model } from "#toolkit/toolkit";
import { clearScreen, prepareWidgets, show } from "../testing/page.ts";

beforeAll(prepareWidgets);
afterEach(() => {
  clearScreen();
  // The test of links replaces a method of the shared KLOR object, which later tests need back.
  vi.restoreAllMocks();
});

// Whole numbers lose their fraction, while a double keeps all digits even with a precision of 0. A
// bare number is no date and counts as empty. Empty itself depends on the return type: an empty
// text, or undefined where a date is asked for.
it.each([
  ["klor.field.number", { value: "55.4" }, 55],
  ["klor.field.number", {}, ""],
  ["klor.field.double", { value: "12.3456789", precision: 0 }, 12.3456789],
  ["klor.field.percent", { value: 12.345 }, 12.34],
  ["klor.field.datetime", { value: "2026-05-05 10:11:12" }, "2026-05-05 10:11:12"],
  ["klor.field.datetime", { value: new Date(1234567), returnType: "date" }, new Date(1234567)],
  ["klor.field.datetime", { value: 5 }, ""],
  ["klor.field.date", { value: "" }, ""],
  ["klor.field.date", { value: "", returnType: "date" }, undefined],
] as const)("%s with %o answers %o", (type, settings, expected) => {
  expect(show(type, settings).getValue()).toEqual(expected);
});

it("adds up what is typed into fields for numbers", async () => {
  let total = 0;
  const change = (_field: unknown, value: number) => {
    // A value reported as text would be appended instead of added, and the total would end as
    // "0555".
    total += value;
  };
  for (const type of ["klor.field.number", "klor.field.currency", "klor.field.numberspinner"] as const) {
    const { __input: input } = show(type, { listeners: { change } });
    await userEvent.fill(input, "5");
    // The change is told when the field is left, not with each key.
    input.blur();
  }
  expect(total).toBe(15);
});

it("refuses a percentage above 100 until it is replaced, also by code", () => {
  const field = show("klor.field.percent", { value: 150 });
  expect(field.isValid().isInvalid).toBe(true);
  field.setValue(50);
  // The value stays a number, while the input shows it with two decimals. The earlier error has to
  // go without any typing.
  expect([field.getValue(), field.__input.value, field.isValid().isInvalid]).toEqual([50, "50.00", false]);
});

it("tells a typed date as a date, like one that is chosen", async () => {
  const heard = vi.fn();
  const field = show("klor.field.datetime", { format: "YYYY-MM-DD HH:mm" });
  field.on("change", (_field, value) => heard(value));
  await userEvent.fill(field.__input, "2026-05-05 10:11");
  field.__input.blur();
  // Comparing the whole list of calls also proves that the change is told once. The typed time is
  // read in the user's zone, here UTC.
  expect(heard.mock.calls).toEqual([[new Date("2026-05-05T10:11:00Z")]]);
});

it("leaves a record as it is if nobody has changed anything in its form", () => {
  class Visit extends KLORModel {
    static override readonly fields = [
      { name: "start", type: "datetime" },
      { name: "day", type: "date" },
      { name: "price", type: "currency" },
      { name: "isDone", type: "boolean" },
      { name: "customer", type: "reference" },
      { name: "city", type: "reference" },
      { name: "street", type: "reference" },
      { name: "note", type: "string" },
    ];
  }
  const customer = { key: "a01", value: "Harbour Hotel" };
  // The values include the forms that are easily altered on the way: empty texts for a date and a
  // price, and references given both as a key with its label and as a plain text.
  const values = {
    start: "2026-05-05 10:11:12",
    day: "",
    price: "",
    isDone: true,
    customer,
    city: "Kiel",
    street: "",
    note: "",
  };
  const data = Visit.create(values as never) as Model;
  const form = show("klor.form", { data });
  // An editor that reformats its value while showing it would count as changed here.
  expect(form.editors.map((editor) => editor.isDirty())).not.toContain(true);
  expect(form.element.querySelector<HTMLInputElement>(".klor-lookup input")!.value).toBe("Harbour Hotel");
  form.commitChanges();
  expect(data.getData()).toMatchObject(values);
  const lookup = form.editors.find((editor) => editor.getName() === "customer")!;
  lookup.showStored({ key: "a02", value: "Harbour Hotel" }); // another one of the same name
  // Both customers have the same label, so the difference is found only if the keys are compared.
  expect(lookup.isDirty()).toBe(true);
  // The reset must come before the commit, or the key a02 would be written into the record.
  form.reset();
  form.commitChanges();
  expect(data.getData()).toMatchObject(values);
});

it("keeps choices in the order in which they were made", async () => {
  const options = [
    { label: "Blue", value: "b" },
    { label: "Red", value: "r" },
  ];
  const field = show("klor.field.multipicklist", { options });
  field.showPicker();
  // Red is tapped first although Blue comes first in the options, so a result in the order of the
  // options would fail.
  for (const name of ["Red", "Blue"]) await userEvent.click(page.getByRole("option", { name }));
  await userEvent.click(document.querySelector(".klor-multipick-apply-button")!);
  await vi.waitFor(() => expect(field.getValue()).toEqual(["r", "b"]));
});

// The phone link contains the formatted number, but the request carries the bare digits. The
// ampersand in the address must arrive unchanged in both.
it.each([
  ["klor.field.phone", "1234567890", "tel:(123) 456-7890", "DPXDELIVERY.OPEN_TELEPHONE", { phone: "1234567890" }],
  ["klor.field.email", "a&b@c.example", "mailto:a&b@c.example", "DPXDELIVERY.OPEN_EMAIL", { address: "a&b@c.example" }],
] as const)("has a link in a read-only %s that leads on", async (type, value, target, asked, request) => {
  const triggerEvent = vi.fn<(event: Event) => void>();
  vi.spyOn(KLOR, "getCurrentApplication").mockReturnValue({ triggerEvent } as never);
  const link = show(type, { value, readOnly: true }).element.querySelector("a")!;
  await userEvent.click(link);
  const [event] = triggerEvent.mock.lastCall!;
  expect([link.getAttribute("href"), event.type, event.data]).toEqual([target, asked, { request }]);
});

it("opens a long text only if there is more to read, or something to edit", async () => {
  const heard = vi.fn();
  const field = show("klor.field.textareaextended", { value: "Gate 2", listeners: { onreadonlytap: heard } });
  const link = () => field.element.querySelector<HTMLElement>(".klor-editor-link")!.style.display;
  // The link is shown or hidden some time after the field is drawn, so its state is polled. While
  // the field can be edited, even this short text has a link.
  await expect.poll(link).toBe("block");
  await userEvent.click(field.__readOnlyLabel!);
  field.setReadOnly(true);
  await expect.poll(link).toBe("none");
  await userEvent.click(field.__readOnlyLabel!);
  // The label is tapped in both states, but just one tap may be reported.
  expect(heard).toHaveBeenCalledOnce();
});

it("counts a read-only box as disabled until it can be edited", () => {
  const box = show("klor.field.checkbox", { readOnly: true });
  expect(box.getDisabled()).toBe(true);
  // The disabled state has to follow the read-only setting in both directions.
  box.setReadOnly(false);
  expect(box.getDisabled()).toBe(false);
});

it("says by null that nobody has signed", async () => {
  const pad = show("klor.signature", { height: 200 });
  // The canvas may appear after the pad itself, and the signature is read once it is there.
  await expect.poll(() => pad.element.querySelector("canvas")).not.toBeNull();
  expect(pad.getSignature()).toBeNull();
});
