/*
 * Checks the form fields in a real browser: numbers, telephone numbers, text, choices, references
 * and a form that edits a record. A typical test shows a field, types, pastes, scans or sets a
 * value, and compares the text in the input, the value from getValue and the events heard. Typing
 * changes the value at once, while the change event is expected when the field is left. The signs
 * for decimals and groups live in one shared numberFormat object, so tests that change it must put
 * it back.
 */
import { afterEach, beforeAll, describe, expect, it, onTestFinished, vi } from "vitest";
import { cdp, page, userEvent } from "vitest/browser";
import type { Event } from "#lib/api";
import { KLOR } from "#lib/utils";
import { numberFormat } from "#toolkit/fields/number-format";
import { KLORModel } from "#toolkit/shared/data/lists";
import type { Field, Model, TextField } from "#toolkit/toolkit";
import { clearScreen, prepareWidgets, show } from "../testing/page.ts";

beforeAll(prepareWidgets);
// Besides the widgets, spies have to go: one test replaces KLOR's current application, which later
// tests would otherwise meet.
afterEach(() => {
  clearScreen();
  vi.restoreAllMocks();
});

/**
 * Gives undefined as long as the field has no label for reading.
 */
const readOnlyText = (field: Field) => field.__readOnlyLabel?.textContent;

describe("numbers", () => {
  // Surplus decimals are cut and not rounded: 12.3456789 gives 12.34. Noise from binary fractions
  // must be removed before the cut, as 0.29 * 100 is 28.999999999999996 and would end as 28.99
  // instead of 29. A len of 3 doesn't shorten -12345; too many digits are a matter of validity,
  // not of the value.
  it.each([
    [{ precision: 2 }, "12.3456789", 12.34],
    [{}, "55.4", 55],
    [{ len: 3, precision: 2 }, "-12345.6789", -12345.67],
    [{ precision: 2 }, ".5", 0.5],
    [{ precision: 2 }, String(0.1 + 0.2 - 0.3), 0],
    [{ precision: 2 }, 0.29 * 100, 29],
    [{ precision: 2 }, 1e30, 1e30],
  ])("with %o turn %s into %d", (settings, value, expected) => {
    expect(show("klor.field.number", { ...settings, value }).getValue()).toBe(expected);
  });

  it("are corrected when typed, and read with groups and decimals", async () => {
    const field = show("klor.field.currency", { value: 5 });
    const heard = vi.fn();
    field.on("change", (_field, value) => heard(value));
    await userEvent.fill(field.__input, "12345.678");
    field.__input.blur();
    // The change event carries the text "12345.67", while getValue gives a number. A listener that
    // calculates must convert it.
    expect([field.getValue(), heard.mock.lastCall]).toEqual([12345.67, ["12345.67"]]);
    field.setReadOnly(true);
    expect(readOnlyText(field)).toBe("12,345.67");
    // Rounding leaves zero here, and the minus must go with it: "-0.00" would be wrong.
    field.setValue(-0.001);
    expect(readOnlyText(field)).toBe("0.00");
    field.setValue("11.637"); // rounded, as lists and the office do
    expect(readOnlyText(field)).toBe("11.64");
    field.setReadOnly(false);
    field.setDisabled(true);
    // A disabled input is only read, so it shows the rounded 11.64 as the read-only label does.
    // Cutting, as for typed text, would give 11.63.
    field.setValue("11.638");
    expect(field.__input.value).toBe("11.64");
  });

  it("end after the last decimal that the field keeps, and not when it is left", async () => {
    const field = show("klor.field.double", { precision: 2 });
    const heard = vi.fn();
    field.on("change", (_field, value) => heard(value));
    await userEvent.click(field.__input);
    await userEvent.keyboard("-12345.678");
    expect([field.__input.value, field.getValue()]).toEqual(["-12345.67", -12345.67]);
    field.__input.blur();
    expect(heard.mock.calls).toEqual([["-12345.67"]]);
    await userEvent.click(field.__input);
    // The caret now stands between the two decimals. A 9 there would make -12345.697 and push out
    // a digit that was meant, so it is refused like the third decimal at the end.
    await userEvent.keyboard("{End}{ArrowLeft}9");
    field.__input.blur();
    expect(field.getValue()).toBe(-12345.67);
  });

  // The limit of 3 counts digits before the point, so the starting 999.99 is valid. A longer
  // number arrives whole, by keys, by paste or from the page, and is marked invalid; cutting 1013
  // to 101 would store a wrong number that looks right.
  it.each([
    ["klor.field.number", "1013", 1013],
    ["klor.field.double", "-1,234.5", -1234.5],
    ["klor.field.currency", "1e4", 10000],
  ] as const)("in %s keep all digits, and say if these are too many: %s", async (xtype, text, expected) => {
    // Pasting reads the real clipboard, so the text is first copied from a plain text field, which
    // leaves it as it is.
    const copied = show("klor.field.text", { value: text });
    copied.__input.select();
    await userEvent.copy();
    const ways = [
      () => userEvent.keyboard(text),
      () => userEvent.paste(),
      (field: TextField) => field.setValue(String(expected)),
    ];
    for (const fill of ways) {
      const field = show(xtype, { len: 3, value: 999.99 });
      expect(field.isValid()).toEqual({ isInvalid: false, isRequired: false });
      field.__input.select();
      await fill(field);
      field.__input.blur();
      expect([field.getValue(), field.isValid()]).toMatchObject([
        expected,
        { isInvalid: true, demand: "at most 3 digits before the point" },
      ]);
      // The error belongs to the value and not to the field, so a valid value from outside must
      // end it without any typing.
      field.setValue(7); // as when the page shows another record
      expect([field.getValue(), field.getIsInvalid()]).toEqual([7, false]);
    }
  });

  const german = { decimal: ",", group: "." };
  const english = { decimal: ".", group: "," };
  const arabic = { decimal: "٫", group: "٬" };
  // The rows fix how an unclear sign is read. Where both signs occur, the last one is the decimal
  // sign, whatever the format says. A sign that repeats marks groups, also uneven ones as in
  // 1,50,000. A single sign before three digits depends on the field: German 1.000 is a thousand
  // as currency, but 1.234 stays a fraction in a double. After a lone 0 there can be no group, so
  // 0,125 is a fraction. Foreign digits, minus signs and separators count like the usual ones.
  it.each([
    [german, "klor.field.currency", "12,5", 12.5],
    [german, "klor.field.currency", "12.5", 12.5],
    [german, "klor.field.currency", "0.500", 0.5],
    [german, "klor.field.currency", "−12,5", -12.5],
    [german, "klor.field.currency", "1.234,567", 1234.56],
    [german, "klor.field.currency", "1.234.567,8", 1234567.8],
    [german, "klor.field.number", "1.234", 1234],
    [german, "klor.field.number", "1.000", 1000],
    [german, "klor.field.number", "12.050.000", 12050000],
    [german, "klor.field.currency", "1.000", 1000],
    [german, "klor.field.double", "1.234", 1.234],
    [german, "klor.field.double", "1.234,5", 1234.5],
    [german, "klor.field.double", "1.234.567,25", 1234567.25],
    [german, "klor.field.currency", "1,234.56", 1234.56],
    [english, "klor.field.currency", "1,5", 1.5],
    [english, "klor.field.currency", "1,500", 1500],
    [english, "klor.field.double", "1,500", 1500],
    [english, "klor.field.double", "0,125", 0.125],
    [english, "klor.field.currency", "1,234,567.89", 1234567.89],
    [english, "klor.field.currency", "1.234,56", 1234.56],
    [english, "klor.field.currency", "1,50,000", 150000],
    [english, "klor.field.currency", "1,50,000.50", 150000.5],
    [english, "klor.field.double", "١٬٢٣٤٫٥", 1234.5],
    [english, "klor.field.double", "١٢،٥", 12.5],
    [english, "klor.field.double", "－１２．５", -12.5],
    [german, "klor.field.double", "۱۲٫۵", 12.5],
    [arabic, "klor.field.currency", "١٬٢٣٤٫٥", 1234.5],
    [arabic, "klor.field.currency", "12.5", 12.5],
  ] as const)("with the signs %o in %s are taken for what is meant: %s", async (signs, xtype, written, expected) => {
    // The fields read this object live, so it is changed in place and a copy keeps the old signs.
    // They are put back before the comparison, so that a failed expectation doesn't leave them to
    // later tests.
    const usual = { ...numberFormat };
    Object.assign(numberFormat, signs);
    const typed = show(xtype, {});
    await userEvent.click(typed.__input);
    await userEvent.keyboard(written); // typed fast, and perhaps with a separator that the browser doesn't know
    const copied = show("klor.field.text", { value: written });
    copied.__input.select();
    await userEvent.copy();
    const pasted = show(xtype, {});
    pasted.__input.focus();
    await userEvent.paste();
    // Dictation inserts the whole text in one step without key events, so a check that relies on
    // single keys would miss it.
    const dictated = show(xtype, {});
    dictated.__input.focus();
    await cdp().send("Input.insertText" as never, { text: written } as never);
    const spoken = show(xtype, {});
    spoken.__input.focus();
    // Speech input sends a growing composition, for 12,5 first "1", then "12", "12," and "12,5",
    // and commits it at the end. Correcting the text halfway would disturb the next step.
    for (let end = 1; end <= written.length; end++) {
      const heard = { text: written.slice(0, end), selectionStart: end, selectionEnd: end };
      await cdp().send("Input.imeSetComposition" as never, heard as never);
    }
    await cdp().send("Input.insertText" as never, { text: written } as never);
    Object.assign(numberFormat, usual);
    const values = [typed, pasted, dictated, spoken].map((field) => field.getValue());
    // The four ways of entry must agree, so the expected number is repeated for each; a failure
    // shows which position differs.
    expect(values).toEqual(values.map(() => expected));
  });

  it("begin with a comma also where it replaces another number", async () => {
    const field = show("klor.field.currency", { value: 12.5 });
    await userEvent.click(field.__input);
    // The selected 12.5 has a decimal point of its own, but it goes with the first key. The comma
    // must be judged by what remains, which is nothing, and so begins a fraction.
    await userEvent.keyboard("{Control>}a{/Control},5");
    expect(field.getValue()).toBe(0.5);
  });

  it("take no letters and blanks, also in browsers that would", () => {
    const { __input: input } = show("klor.field.number", {});
    // dispatchEvent returns false when a listener cancels the event, so true means that the sign
    // may be entered. A dispatched event inserts no text, which is why the minus at the end is
    // judged on an empty field.
    const isTaken = (data: string) => input.dispatchEvent(new InputEvent("beforeinput", { data, cancelable: true }));
    expect([..."1x -"].map(isTaken)).toEqual([true, false, false, true]);
  });

  it("keep their decimals when one is changed on an Arabic device", async () => {
    const usual = { ...numberFormat };
    Object.assign(numberFormat, arabic);
    const field = show("klor.field.currency", { value: 12.5 });
    await userEvent.click(field.__input);
    // The decimal sign has to survive the edit. Taken for a group sign, it would turn the number
    // into one in the hundreds or thousands.
    await userEvent.keyboard("{End}{Backspace}5");
    Object.assign(numberFormat, usual);
    expect(field.getValue()).toBe(12.55);
  });

  it("keep their thousands when a digit among them is corrected, and forget them with the next number", async () => {
    const field = show("klor.field.currency", {});
    await userEvent.click(field.__input);
    // After the Backspace the text is 2,00, which alone would look like 2 with two decimals. The
    // field must remember that the comma marked thousands: the 7 makes 2,007 and the rest
    // 2,007,983. Once all is replaced this memory has to end, as the comma in 2007,5 is a decimal
    // one.
    await userEvent.keyboard("2,002{Backspace}7,983");
    expect(field.getValue()).toBe(2007983);
    await userEvent.keyboard("{Control>}a{/Control}2007,5");
    expect(field.getValue()).toBe(2007.5);
  });

  // A second sign in front of the decimal point is dropped, since 1.234.56 would change the
  // number. A digit before the minus is refused, while a minus before the digits is taken: -1 in
  // front of 3.25 gives -13.25. In the last row three Deletes remove 1, 2 and the point, so a new
  // point is allowed and makes .5.
  it.each([
    [1234.56, "{ArrowRight}.", 1234.56],
    [1234.56, "{ArrowRight},", 1234.56],
    [12.5, "{ArrowRight}.", 12.5],
    [-3.25, "1", -3.25],
    [3.25, "-1", -13.25],
    [12.5, "{Delete}{Delete}{Delete}.", 0.5],
  ])("such as %d keep their decimal point when %s is typed before it", async (value, typed, expected) => {
    const field = show("klor.field.double", { value });
    await userEvent.click(field.__input);
    await userEvent.keyboard(`{Home}${typed}`);
    expect(field.getValue()).toBe(expected);
  });

  it("give way to one that is typed behind their decimals", async () => {
    const field = show("klor.field.currency", { value: 1 });
    await userEvent.click(field.__input);
    // A digit behind the decimals of a number that stood there begins a new one: the 2 replaces
    // the 1, and the 7 falls away as a third decimal. Within a number still being typed, such a
    // digit is just refused.
    await userEvent.keyboard("{End}2.567");
    expect([field.__input.value, field.getValue()]).toEqual(["2.56", 2.56]);
  });

  it("are typed on while the page writes its values back", async () => {
    const field = show("klor.field.currency", {});
    await userEvent.click(field.__input);
    await userEvent.keyboard("0.0");
    // The value of "0.0" is 0, and writing that back must leave the text alone. Redrawn as 0, the
    // next 5 would not give 0.05. A value that differs, such as 7, does replace the text.
    field.setValue(field.getValue());
    await userEvent.keyboard("5");
    expect(field.getValue()).toBe(0.05);
    field.setValue(7);
    expect(field.__input.value).toBe("7");
  });

  // The first is not a whole number and the second not a number at all. Clearing has to empty the
  // text itself, even though the field has no usable value for it.
  it.each(["5.5", "5-"])("that are none, such as %s, can be cleared", async (typed) => {
    const field = show("klor.field.number", {});
    await userEvent.type(field.__input, typed);
    expect(field.isValid().isInvalid).toBe(true);
    await userEvent.click(field.element.querySelector(".x-clear-icon")!);
    expect([field.isValid().isInvalid, field.__input.value]).toEqual([false, ""]);
  });

  it("are counted up and down by the arrows, within their limits, and their page hears of it", async () => {
    const field = show("klor.field.double", { value: 8.5, maxValue: 10 });
    const written: unknown[] = [];
    field.element.parentElement!.addEventListener("input", () => written.push(field.getValue()));
    field.focus();
    // The steps are 8.5 to 9.5, then 10.5 held at 10 by the maximum, then 9. Each one must send an
    // input event that reaches the parent, with the new value already in place.
    await userEvent.keyboard("{ArrowUp}{ArrowUp}{ArrowDown}");
    expect([field.__input.value, written]).toEqual(["9", [9.5, 10, 9]]);
    // Typing may exceed the maximum: 90 is kept and marked invalid. The next arrow leads to the
    // limit, 10, and not to 89.
    await userEvent.keyboard("0");
    expect(field.isValid().isInvalid).toBe(true);
    await userEvent.keyboard("{ArrowDown}");
    expect([field.__input.value, field.isValid().isInvalid]).toEqual(["10", false]);
  });

  it("stay when something else is scanned, and go when a formula finds none", () => {
    // Text without a number leaves the 3 standing, so a scan into the wrong field destroys
    // nothing. NaN is the result of a calculation and empties the field.
    const field = show("klor.field.number", { value: 3 });
    field.setValue("Valve V-10");
    expect(field.getValue()).toBe(3);
    field.setValue(Number.NaN);
    expect([field.getValue(), field.__input.value]).toEqual([undefined, ""]);
  });

  it("make room for typing where there is a 0, and bring it back to who types nothing", async () => {
    const field = show("klor.field.number", { value: 0 });
    await userEvent.click(field.__input);
    expect(field.__input.value).toBe("");
    // The input was emptied for typing while the field still held 0. Leaving it untouched may not
    // turn the 0 into no value.
    field.__input.blur();
    expect([field.__input.value, field.getValue()]).toEqual(["0", 0]);
  });
});

// Ten digits are grouped as (123) 456-7890, unless they begin with 0 as in 04 50 12 34 56. Other
// texts stay as written, including an extension or a leading plus. The grouping is for display: a
// click brings back the original text, and the original is what is saved.
describe("telephone numbers", () => {
  it.each([
    ["123 456 7890", "(123) 456-7890", "123 456 7890"],
    ["0171 12345678", "0171 12345678", "0171 12345678"],
    ["+49 171 1234", "+49 171 1234", "+49 171 1234"],
    ["555 1234 ext 12", "555 1234 ext 12", "555 1234 ext 12"],
    ["٢٥٠١٢٣٤٥٦٧", "(250) 123-4567", "٢٥٠١٢٣٤٥٦٧"],
    ["04 50 12 34 56", "04 50 12 34 56", "04 50 12 34 56"],
  ])("%s are shown as %s, edited as they are and saved whole", async (value, shown, saved) => {
    const field = show("klor.field.phone", { value });
    expect([field.__input.value, field.getValueHandler()]).toEqual([shown, saved]);
    await userEvent.click(field.__input);
    expect(field.__input.value).toBe(value);
    await userEvent.keyboard("{End}{Backspace}5");
    field.__input.blur();
    expect(field.getValueHandler()).toBe(`${saved.slice(0, -1)}5`);
  });

  it("give way to what is typed after Tab", async () => {
    const field = show("klor.field.phone", { value: "123 456 7890" });
    // The button gives Tab a place to start from. Coming in by Tab selects the whole number, so
    // that the 7 replaces it; a click, as in the test above, allows editing instead.
    const before = document.createElement("button");
    field.element.before(before);
    before.focus();
    await userEvent.keyboard("{Tab}7");
    before.remove();
    expect(field.getValueHandler()).toBe("7");
  });
});

/** What the browser tells screen readers of an element. */
interface Heard {
  role: { value: string };
  name: { value: string };
  value?: { value: unknown };
  /**
   * Further traits as name and value pairs, such as "readonly". An empty input has no value above
   * at all, which the test sees as undefined.
   */
  properties: { name: string; value: { value: unknown } }[];
}

describe("every field", () => {
  // textContent gives the tags back only if they were written as text. Taken for markup, they
  // would vanish and leave "5 > 3".
  it("reads as text when it can't be edited, without taking it for markup", () => {
    const field = show("klor.field.text", { value: "<b>5 > 3</b>", readOnly: true, emptyReadonlyTag: "None" });
    expect([readOnlyText(field), field.__input.checkVisibility()]).toEqual(["<b>5 > 3</b>", false]);
    field.setValue("");
    expect(readOnlyText(field)).toBe("None");
    field.setReadOnly(false);
    expect(field.__input.checkVisibility()).toBe(true);
  });

  it("takes what is typed as a derived class corrects it", async () => {
    const base = KLOR.getClass("com.tarvonel.client.ui.components.modern.controls.form.KLORTextField")!;
    // The class is registered under its full name, and show creates it by that name. The cast
    // below lends it the type of a text field, since the list of known types doesn't contain it.
    KLOR.Package("com.example").Class("Serial", base, { reformat: (value: string) => value.toUpperCase() });
    const field = show("com.example.Serial" as "klor.field.text");
    await userEvent.fill(field.__input, "fm-20");
    field.__input.blur();
    expect([field.getValue(), field.__input.value]).toEqual(["FM-20", "FM-20"]);
  });

  it("shows its value in the label that a derived class brings", () => {
    const base = KLOR.getClass("com.tarvonel.client.ui.components.modern.controls.form.KLORTextField")!;
    KLOR.Package("com.example").Class("Address", base, {
      // This replaces the field's own label for reading. It stores a component and not an element,
      // so the base class must cope with both when it sets the text and hides the label.
      generateReadOnlyLabel(this: TextField) {
        const label = KLOR.create("klor.label", { cls: "own" });
        this.innerElement.append(label.element);
        Object.assign(this, { __readOnlyLabel: label });
      },
    });
    const field = KLOR.create<TextField>("com.example.Address", { value: "<Mill> 3", readOnly: true });
    const label = field.element.querySelector<HTMLElement>(".own")!;
    expect([label.textContent, field.inputElement.hidden]).toEqual(["<Mill> 3", true]);
    field.setReadOnly(false);
    expect([label.hidden, field.inputElement.hidden]).toEqual([true, false]);
    // The field was made without show, so it is released here by hand.
    field.destroy();
  });

  // In the first case the text goes from 5 to 57, is set to 6 by the page and typed back to 5. The
  // end equals the start, yet the page believes 6, so a comparison with the first value would
  // wrongly keep silent. In the second the 0 gave way to a 7 that is then deleted: the field is
  // empty, and the old 0 may not return.
  it.each([
    ["5 again, after the page has computed 6 over what was typed", "5", "7", "6", "{Backspace}5", "5"],
    ["nothing, after the 0 has made room and another number has gone", 0, "7", 7, "{Backspace}", undefined],
  ])("tells what it holds when it is left: %s", async (_case, value, typed, computed, corrected, expected) => {
    const field = show(value === 0 ? "klor.field.number" : "klor.field.text", { value });
    const heard = vi.fn();
    field.on("change", () => heard(field.getValue()));
    await userEvent.click(field.__input);
    await userEvent.keyboard(`{End}${typed}`);
    field.setValue(computed);
    await userEvent.keyboard(`{End}${corrected}`);
    field.__input.blur();
    expect([field.getValue(), heard.mock.lastCall]).toEqual([expected, [expected]]);
  });

  it("is read out with the value that it shows, and as one that can be changed", async () => {
    const fields = [
      { xtype: "klor.field.number", label: "Pieces", value: 3 },
      { xtype: "klor.field.number", label: "Hours" },
      { xtype: "klor.field.lookup", label: "Customer", value: "Hotel" },
    ];
    show("klor.panel", { items: fields });
    const ask = (question: string, options = {}) => cdp().send(question as never, options as never) as Promise<never>;
    // The tests run in a frame inside the runner's page, so the accessibility tree has to be asked
    // for by that frame's id.
    const { frameTree }: { frameTree: { childFrames: [{ frame: { id: string } }] } } = await ask("Page.getFrameTree");
    const { nodes }: { nodes: Heard[] } = await ask("Accessibility.getFullAXTree", {
      frameId: frameTree.childFrames[0].frame.id,
    });
    const inputs = nodes.filter(({ role }) => /textbox|combobox|spinbutton/.test(role.value));
    // The property may be listed with the value false, so its presence alone proves nothing.
    const isFixed = ({ properties }: Heard) => properties.some(({ name, value }) => name === "readonly" && value.value);
    expect(inputs.map((input) => [input.name.value, input.value?.value, isFixed(input)])).toEqual([
      ["Pieces", "3", false],
      ["Hours", undefined, false],
      ["Customer", "Hotel", false],
    ]);
  });

  it("says what is missing", () => {
    const field = show("klor.field.text", { required: true });
    // 0 is an answer; a test for falsy values would report it as missing.
    const missing = ["", null, 0, "x"].map((value) => {
      field.setValue(value);
      return field.isValid().isRequired;
    });
    expect(missing).toEqual([true, true, false, false]);
  });

  it.each([
    ["klor.field.text", "SK-2", "SK-2"],
    ["klor.field.textarea", "SK-2", "SK-1\nSK-2"],
    ["klor.field.textarea", "", "SK-1"],
  ] as const)("takes what is scanned, and tells its page as of typing: %s %j", (type, scanned, expected) => {
    // Stands in for the device's scanner: the field sends a request through the application, and
    // the answer comes at once through onSuccess, bound to the request's context.
    const scan = ({ data }: Event<{ request: { context: object; onSuccess(code: string): void } }>) =>
      data!.request.onSuccess.call(data!.request.context, scanned);
    vi.spyOn(KLOR, "getCurrentApplication").mockReturnValue({ triggerEvent: scan } as never);
    const barcodeHandler = vi.fn();
    const isBarCodeAppendEnabled = type === "klor.field.textarea";
    const field = show(type, { value: "SK-1", isBarCodeAppendEnabled, barcodeHandler });
    const heard: unknown[] = [];
    // The listener sits on the parent, which isn't the field's own element. The field's signal
    // removes it together with the field, so it can't hear the fields of later rows.
    field.element.parentElement!.addEventListener("input", () => heard.push(field.getValue()), {
      signal: field.__lifetime,
    });
    field.scanBarcode!();
    // A text field is replaced by the scanned code, while the text area adds it on a new line. An
    // empty scan changes nothing and sends no input event, but barcodeHandler is still called with
    // the current value.
    expect([field.getValue(), heard]).toEqual([expected, scanned ? [expected] : []]);
    expect(barcodeHandler).toHaveBeenCalledWith(field, expected);
  });

  // The second text is longer than 8 characters. It is kept whole and marked invalid, because a
  // shortened code would pass as a different one.
  it("objects to a scanned text that no record can take", () => {
    const field = show("klor.field.text", { maxLength: 8 });
    const lengths = ["SK-1", "https://example.com/SK-1"].map((scanned) => {
      field.setValue(scanned);
      return [field.getValue(), field.isValid().isInvalid];
    });
    expect(lengths).toEqual([
      ["SK-1", false],
      ["https://example.com/SK-1", true],
    ]);
  });

  it("can be cleared, and brought back as long as nothing else is typed", async () => {
    const field = show("klor.field.text", { value: "Pump" });
    const button = field.element.querySelector(".x-clear-icon")!;
    await userEvent.click(button);
    expect(field.getValue()).toBe("");
    await userEvent.click(button);
    expect([field.getValue(), button.ariaLabel]).toEqual(["Pump", "Clear"]);
    // The button clears, or brings back what it last cleared. Typing V ends the chance to return,
    // so the last click clears the V and doesn't restore Pump.
    await userEvent.click(button);
    await userEvent.type(field.__input, "V");
    await userEvent.click(button);
    expect(field.getValue()).toBe("");
  });

  it("are left by Tab for the next one, and not for the signs in them, which a blank would press", async () => {
    const first = show("klor.field.text", { value: "Pump", enableBarcode: true });
    const second = show("klor.field.text", {});
    first.focus();
    // The blank in "No 7" matters: if Tab stopped at the clear or barcode sign, it would press
    // that instead of being typed.
    await userEvent.keyboard("{Tab}No 7");
    expect([first.getValue(), second.getValue()]).toEqual(["Pump", "No 7"]);
  });

  it("can be read to its end, but not changed, while it is disabled", async () => {
    const field = show("klor.field.textarea", { value: "Line\n".repeat(50), disabled: true });
    const { __input: input } = field;
    await userEvent.wheel(input, { delta: { y: 300 } });
    await vi.waitFor(() => expect(input.scrollTop).toBeGreaterThan(0));
    // A normal click would wait for the input to become enabled, so it is forced.
    await userEvent.click(input, { force: true });
    await userEvent.keyboard("x");
    expect([field.getValue(), field.element.querySelector(".x-clear-icon")!.checkVisibility()]).toEqual([
      "Line\n".repeat(50),
      false,
    ]);
  });

  it("of one line stands on several while it is disabled and too long", () => {
    const field = show("klor.field.text", { value: "Filling hall, second floor ".repeat(20), disabled: true });
    const height = () => field.inputElement.offsetHeight;
    const whole = height();
    field.enable();
    expect(height()).toBeLessThan(whole);
  });

  it("shows as much of a long text as it has room for, and grows with it where nothing gives it a height", () => {
    const items = { xtype: "klor.field.textarea", value: "Line\n".repeat(50) } as const;
    const heightOf = ({ element }: { element: HTMLElement }) => element.querySelector("textarea")!.clientHeight;
    expect(heightOf(show("klor.field.textarea", { ...items, height: 600 }))).toBeGreaterThan(540);
    const growing = ["left", "top"] as const;
    // Fifty lines need more than 192 pixels, so growing with the text stops there. Both label
    // positions must reach the same height, although the layout around the input differs.
    expect(growing.map((labelAlign) => heightOf(show("klor.fieldset", { labelAlign, items })))).toEqual([192, 192]);
  });

  it("opens its long text by key, and presses nothing that has the focus then", async () => {
    const field = show("klor.field.textareaextended", { value: "Gate 2" });
    const [button, pressed] = [document.createElement("button"), vi.fn()];
    button.onclick = pressed;
    field.element.after(button);
    // The listener moves the focus while Enter is still being handled. Unless the field cancels
    // the key's default action, the browser would go on to press the button that has just received
    // the focus.
    field.on("onreadonlytap", () => button.focus());
    field.__readOnlyLabel!.focus();
    await userEvent.keyboard("{Enter}");
    expect([document.activeElement, pressed.mock.calls]).toEqual([button, []]);
    button.remove();
  });

  it("keeps its number when the page is scrolled over it", async () => {
    const field = show("klor.field.number", { value: 3 });
    await userEvent.click(field.__input);
    // Browsers may step a focused number input when the wheel turns over it.
    await userEvent.wheel(field.__input, { delta: { y: 100 }, times: 3 });
    expect(field.getValue()).toBe(3);
  });

  it("opens its long text also while it is disabled", async () => {
    const tapped = vi.fn();
    const listeners = { onreadonlytap: tapped };
    const field = show("klor.field.textareaextended", { value: "Line\n".repeat(50), disabled: true, listeners });
    await userEvent.click(field.__readOnlyLabel!);
    expect(tapped).toHaveBeenCalledTimes(1);
  });

  it("lets somebody mark words of its long text, and opens it by a click only", () => {
    const tapped = vi.fn();
    const label = show("klor.field.textareaextended", { value: "Gate 2", listeners: { onreadonlytap: tapped } })
      .__readOnlyLabel!;
    // With words marked, a click is the end of marking and not a wish to open. Once the selection
    // is empty, the same click opens the text.
    getSelection()!.selectAllChildren(label);
    label.click(); // browsers also send a click after the mouse was drawn over words
    expect(tapped).not.toHaveBeenCalled();
    getSelection()!.empty();
    label.click();
    expect(tapped).toHaveBeenCalledOnce();
  });

  it("never shows a password, nor how long it is", () => {
    const texts = ["a", "a long password"].map((value) =>
      readOnlyText(show("klor.field.password", { value, readOnly: true })),
    );
    // Passwords of 1 and 15 characters must give the same text, so the mask can't have a sign for
    // each character.
    expect(texts[0]).toBe(texts[1]);
  });
});

describe("choices", () => {
  // The last option stands for no choice: its label appears as the placeholder and the input stays
  // empty, yet getValue still gives "noValue".
  const options = [
    { label: "Red", value: "r" },
    { label: "Blue", value: "b" },
    { label: "--None--", value: "noValue" },
  ];

  it("open with a tap or a key and take what is tapped", async () => {
    const field = show("klor.field.picklist", { label: "Colour", options, value: "r" });
    field.__input.focus();
    await userEvent.keyboard("{Enter}");
    // The focus moves into the open list, to the chosen entry. The arrow key has to wait for that,
    // or it would go to the input.
    await vi.waitFor(() => expect(document.activeElement?.textContent).toContain("Red"));
    await userEvent.keyboard("{ArrowDown}{Enter}");
    expect([field.getValue(), field.__input.value]).toEqual(["b", "Blue"]);
    expect(document.activeElement).toBe(field.__input);
    const box = field.__input.parentElement!;
    await userEvent.click(box, { position: { x: box.offsetWidth - 20, y: 20 } }); // the arrow
    await userEvent.click(document.querySelector(".klor-picklist-overlay [data-index='2']")!);
    expect([field.__input.value, field.__input.placeholder]).toEqual(["", "--None--"]);
    field.setReadOnly(true);
    expect([field.getValue(), readOnlyText(field)?.trim()]).toEqual(["noValue", ""]);
  });

  it("open with the picker that a derived class brings", async () => {
    const base = KLOR.getClass("com.tarvonel.client.ui.components.modern.controls.form.KLORPickerField")!;
    const picker = KLOR.create("klor.picker", { items: [{ xtype: "klor.label", text: "Red" }] });
    // The field must ask getPicker for its picker and not build one itself. This picker belongs to
    // the test, which destroys it at the end.
    KLOR.Package("com.example").Class("Colour", base, { getPicker: () => picker });
    await userEvent.click(show("com.example.Colour" as "klor.field.text").__input);
    await expect.element(page.getByText("Red")).toBeVisible();
    picker.destroy();
  });

  it("keep a value that is no longer offered, however it comes", () => {
    const store = { type: "klor.store", fields: ["label", "value"], data: options } as never;
    const created = show("klor.field.picklist", { store, value: "old" });
    const set = show("klor.field.picklist", { options, value: "r" });
    set.setValue("old");
    const handled = show("klor.field.picklist", { options, value: "r" });
    handled.setValueHandler({ value: "old" });
    // Without an option there is no label, so the code itself is shown, read and saved. The three
    // fields get "old" on creation, by setValue and by setValueHandler, and none may fall back to
    // empty or to Red.
    for (const field of [created, set, handled]) {
      expect([field.getValue(), field.__input.value, field.getReadOnlyValue()]).toEqual(["old", "old", "old"]);
      expect(field.getValueHandler()).toEqual({ key: "old", value: "old" });
    }
  });

  // Until something is applied the codes keep the order in which they came, and the text leaves
  // out "gone", which has no label. Applying sorts them to b, gone, r and keeps the unknown code,
  // as dropping it would lose data unasked. It goes once it is deselected like any other option.
  it("of several values keep codes as they came, and order what is chosen", async () => {
    const field = show("klor.field.multipicklist", { options, value: "r;b;gone" });
    expect([field.getValue(), field.__input.value]).toEqual([["r", "b", "gone"], "Red;Blue"]);
    const take = async (codes: string[]) => {
      await userEvent.click(document.querySelector(".klor-multipick-apply-button")!);
      await vi.waitFor(() => expect(field.getValue()).toEqual(codes));
    };
    await userEvent.click(field.__input);
    await take(["b", "gone", "r"]); // nobody has removed "gone"
    field.showPicker();
    await userEvent.click(page.getByRole("option", { name: "gone" }));
    await take(["b", "r"]);
  });

  it("in a group are answered together", async () => {
    const items = ["a", "b", "c"].map((value) => ({ label: value, value }));
    const group = show("klor.field.checkboxgroup", { items, required: true });
    expect(group.isValid().isRequired).toBe(true);
    // A group without items can't be answered, so it doesn't count as missing even when it is
    // required.
    expect(show("klor.field.checkboxgroup", { items: [], required: true }).isValid().isRequired).toBe(false);
    // The values come back in the order of the items, not in the order given.
    group.setValue("c;a");
    expect(group.getValue()).toEqual(["a", "c"]);
    const radios = show("klor.field.radiogroup", { items, value: "b" });
    const heard = vi.fn();
    radios.on("change", (_group, value) => heard(value));
    await userEvent.click(radios.element.querySelectorAll("input")[2]!);
    expect([radios.getValue(), heard.mock.calls]).toEqual(["c", [["c"]]]);
  });

  it("of one name are apart on two screens", async () => {
    const items = ["a", "b"].map((value) => ({ label: value, value }));
    // In one document the browser treats radio buttons of the same name as one group. Each field
    // therefore needs a name of its own for its inputs, or choosing b in the second would uncheck
    // a in the first.
    const [one, two] = [1, 2].map(() => show("klor.field.radiogroup", { name: "state", items, value: "a" }));
    await userEvent.click(two!.element.querySelectorAll("input")[1]!);
    expect([one!.element.querySelector("input")!.checked, one!.getValue(), two!.getValue()]).toEqual([true, "a", "b"]);
  });

  it("that can't be edited don't open, even if another module asks for it", () => {
    const field = show("klor.field.multipicklist", { options, readOnly: true });
    field.showPicker();
    expect(field.isChoosing).toBe(false);
    field.setReadOnly(false);
    field.showPicker();
    expect(field.isChoosing).toBe(true);
  });

  it("that can't be edited ignore taps", async () => {
    const focus = vi.fn();
    const box = show("klor.field.checkbox", { checked: true, readOnly: true, listeners: { focus } });
    await userEvent.click(box.inputElement);
    // The tap is still reported as focus once, although the mark stays.
    expect([box.isChecked(), focus.mock.calls.length]).toEqual([true, 1]);
  });
});

describe("references", () => {
  it("tell a tap with what they refer to, but not when they are disabled or cleared", async () => {
    const field = show("klor.field.lookup");
    const heard = vi.fn();
    field.on("ontap", (_field, reference) => heard(reference));
    field.setValueHandler({ key: "a01", value: "Hotel <A>" });
    await userEvent.click(field.__input);
    field.setReadOnly(true);
    await userEvent.click(field.__readOnlyLabel!);
    expect(readOnlyText(field)).toBe("Hotel <A>");
    field.setReadOnly(false);
    await userEvent.click(field.element.querySelector(".x-clear-icon")!);
    // Two taps are expected, one on the input and one on the label for reading. The click on the
    // clear sign adds none, though it lies within the same field.
    expect(heard.mock.calls).toEqual([[{ key: "a01", value: "Hotel <A>" }], [{ key: "a01", value: "Hotel <A>" }]]);
    expect(field.getValue()).toBe("");
  });

  it("are cleared and brought back by keys that leave what was typed before alone", async () => {
    const text = show("klor.field.text");
    const field = show("klor.field.lookup");
    field.setValueHandler({ key: "a01", value: "Hotel" });
    text.focus();
    await userEvent.keyboard("Gate 2");
    field.focus();
    await userEvent.keyboard("{Delete}");
    expect(field.getValue()).toBe("");
    // The browser's own undo works on the last text typed in the page, which is "Gate 2" in the
    // other field. The lookup has to handle the key itself and stop it from going further.
    await userEvent.keyboard("{Control>}z{/Control}");
    expect([text.getValue(), field.__input.value]).toEqual(["Gate 2", "Hotel"]);
  });
});

describe("a form", () => {
  // A plain "id" and a hidden field get no editor. The default of 5 is there to show that a floor
  // of 0 counts as a value and isn't replaced.
  class Device extends KLORModel {
    static override readonly fields = [
      "id",
      { name: "name", type: "string", label: "Name" },
      { name: "floor", type: "int", label: "Floor", defaultValue: 5 },
      { name: "isOld", type: "boolean", label: "Old" },
      { name: "width", type: "double", label: "Width" },
      { name: "since", type: "date", label: "Since" },
      { name: "secret", hidden: true },
    ];
  }
  const device = (row: object) => Device.create(row as never) as Model;

  it("edits one record, and only that one", async () => {
    const travel = (timezoneId: string) =>
      cdp().send("Emulation.setTimezoneOverride" as never, { timezoneId } as never);
    // New York is behind UTC. A since of 2026-01-05 read as midnight UTC would show 4 January
    // there.
    await travel("America/New_York");
    // The cleanup for all tests here doesn't touch the device's zone, so it is put back even if an
    // expectation fails.
    onTestFinished(() => travel(""));
    const first = device({ id: 1, name: "Pump", floor: 0, isOld: false, since: "2026-01-05" });
    const second = device({ id: 2, name: "Valve", floor: 3, isOld: true, width: 1.125 });
    const form = show("klor.form", { data: first });
    expect(form.editors.map((editor) => editor.getName())).toEqual(["name", "floor", "isOld", "width", "since"]);
    expect(form.editors[4]!.getValue()).toBe("2026-01-05");
    expect(form.editors[1]!.getValue()).toBe(0);

    const heard = vi.fn();
    form.on("isdirty", (_form, flag) => heard(flag));
    await userEvent.type((form.editors[0] as TextField).__input, " 2");
    // Two signs were typed, but the form tells the change from unmodified to modified once.
    await vi.waitFor(() => expect(heard.mock.calls).toEqual([[true]]));

    // The form changes records with an unsaved " 2" in the name. That text must go neither into
    // the first record, which stays Pump, nor into the second.
    form.writeOption("data", second);
    await userEvent.fill((form.editors[0] as TextField).__input, "Tap");
    // Enter writes the edits to the second record. Its width was never touched and must keep all
    // three decimals of 1.125, even if the editor shows fewer.
    await userEvent.keyboard("{Enter}");
    expect([first.getData(), second.getData()]).toMatchObject([
      { id: 1, name: "Pump" },
      { id: 2, name: "Tap", floor: 3, isOld: true, width: 1.125 },
    ]);
  });
});
