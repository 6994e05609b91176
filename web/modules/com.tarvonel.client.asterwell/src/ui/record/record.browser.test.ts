/*
 * Drives a real record page in a browser by keyboard and mouse, and checks what reaches a
 * simulated offline model. Reads come from `stored`; `save` judges an edit, notes its changes in
 * `saved` and puts the record back into `stored`, while `held` keeps what the page writes to the
 * cache in between. `beforeEach` renews this shared state and opens the page with the pump. The
 * tests then type, and let a refresh, another record, a new configuration or a reopened page
 * interfere. Three promises, `rules`, `writing` and `reading`, hold back one kind of answer each,
 * so that a test can act while the page waits.
 */
import { beforeEach, expect, it, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { AbstractApplication, Event, EventDispatcher } from "#lib/api";
import { Deferred } from "#lib/utils";
import { EventBus } from "#modules/com.tarvonel.client.asterwell.offline.model/src/event-bus";
import type { StoredRecord } from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import type { SaveQuestion, Values } from "#modules/com.tarvonel.client.asterwell.offline.model/src/requests";
import { nameWidgets } from "#modules/com.tarvonel.client.asterwell.ui.components/src/vocabulary";
import { Translation } from "#modules/com.tarvonel.client.asterwell.utils/src/translation";
import { processDescribeResult } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/describes/describe-processing";
import { Cache } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/cache";
import type { ObjectDescribe } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";
import { isPopupOpen } from "#toolkit/core/floating";
import { clearScreen, prepareToolkit } from "#toolkit/testing/page";
import { takeCaptionsAsText, viewport } from "#toolkit/toolkit";
import type { Root as Metamodel } from "../../metamodel/root.ts";
import type { IBTree } from "../ibtree/ib-tree.ts";
import { InstalledBase } from "../ibtree/installed-base.ts";
import type { IBNode } from "../ibtree/node.ts";
import { RecordInformation } from "../recordInformation/record-information.ts";
import { type EditedRecord, savesEnd } from "./edited-record.ts";
import { RecordPage } from "./record.ts";
import { RecordView } from "./record-view.ts";

/**
 * Spread before the field's own properties, so a field can override them: "Name" turns `nillable`
 * off and is thereby a required field.
 */
const rights = { updateable: true, createable: true, nillable: true };
/**
 * The "!" tells labels from values: a combobox shows "Retired!", but the record stores "Retired".
 * A value without "!" on the page, such as "Worn", is one for which no label was found.
 */
const picklist = (...values: string[]) => values.map((value) => ({ label: `${value}!`, value, validFor: "gAAA" }));
/**
 * Each field takes its name as its label unless it has its own, as "Kind" does. The object itself
 * states neither `createable` nor `updateable`, and `RecordView` treats an object as the office's
 * only if both are false, so the fields are open until a test changes that.
 */
const DESCRIBE = processDescribeResult({
  fields: [
    { name: "Name", type: "string", nillable: false },
    { name: "Status", type: "picklist", picklistValues: picklist("Installed", "Retired") },
    {
      name: "Condition",
      type: "picklist",
      dependentPicklist: true,
      controllerName: "Status",
      picklistValues: picklist("Good"),
    },
    {
      name: "Options",
      type: "multipicklist",
      dependentPicklist: true,
      controllerName: "Status",
      picklistValues: picklist("Heating", "Cooling"),
    },
    { name: "Installed", type: "date" },
    { name: "Reading", type: "datetime" },
    { name: "Wear", type: "percent", precision: 5, scale: 2 },
    { name: "Parts", type: "int" },
    { name: "Swapped", type: "boolean" },
    { name: "Notes", type: "textarea", length: 20 },
    { name: "Site", type: "reference", referenceTo: ["Site__c"] },
    { name: "RecordTypeId", label: "Kind", type: "reference", referenceTo: ["RecordType"] },
  ].map((field) => ({ label: field.name, ...rights, ...field })),
  recordTypeInfos: [{ recordTypeId: "machine", name: "Machine", available: false }],
} as object as ObjectDescribe);

/**
 * Values are in the form in which records store them: several choices joined by semicolons, a
 * boolean as text. Tests change copies of this row, because some compare the stored row with it at
 * the end.
 */
const PUMP = {
  Id: "pump",
  Name: "Pump",
  Status: "Installed",
  Condition: "Worn", // no longer one of the choices
  Options: "Heating;Cooling",
  Installed: "2021-03-15",
  Reading: "2026-06-15T14:30:45.000+0000",
  Wear: 12.5,
  Parts: 3,
  Swapped: "true",
  Notes: "One\nTwo",
  Site: "hall",
  RecordTypeId: "machine",
};
/**
 * Has the pump's fields, all null except for `Id` and `Name`, so a value of the pump that stays on
 * the page after a change of record is noticed.
 */
const SEAL = { ...Object.fromEntries(Object.keys(PUMP).map((name) => [name, null])), Id: "seal", Name: "Seal" };

/**
 * The device's records by id. A test that replaces a row here and then calls `refreshData`
 * imitates a sync that has brought a change.
 */
let stored: Map<string, StoredRecord>;
/** The fields that each save has changed. */
let saved: Values[];
/** The changes that are stored in the cache. */
const held = new Map<string, unknown>();
// Replaces these methods on the shared `Cache` for the whole run. The map outlives the page, so a
// page that is opened again finds what the previous one wrote.
Object.assign(Cache, {
  writeObjectToDBCache: (key: string, edit: unknown) => void held.set(key, edit),
  readObjectFromDBCache: (key: string) => held.get(key),
  // The entry goes at once, and only the answer waits for `writing`. The promise is looked up at
  // each call, so a test can swap it while the page is open.
  deleteFromDBCache: async (key: string) => {
    held.delete(key);
    await writing;
  },
});
/** Delays the saves. */
let rules: PromiseLike<unknown>;
/** Delays the database's answers, as during a sync. */
let writing: PromiseLike<unknown>;
/** Delays the records after they have been read. */
let reading: PromiseLike<unknown>;
let record: RecordPage;

/**
 * A tree node with just enough for the page. Its text is the lower-case id, which differs from the
 * record's name: "pump" on the page comes from the node, "Pump" from the record.
 */
const node = (id: string) => ({ id, recordId: id, text: id, nodeType: "IB", children: [] }) as IBNode;
/**
 * Finds plain text and number fields only. Picklists, dates and references have the role
 * "combobox" and are looked up separately.
 */
const field = (name: string) => page.getByRole("textbox", { name });

/**
 * Answers requests of one name on the event bus. `reply` may return a value or a promise, and it
 * runs at each request, so it sees the current state of the test's variables.
 */
function answer(name: string, reply: (request: never) => unknown): void {
  EventBus.getInstance().bind(name, async ({ data }: Event) => {
    const { request, responder } = data as { request: never; responder: { result(answer: unknown): void } };
    responder.result(await reply(request));
  });
}

/** Names and notes that begin with "Bad" and the year 2099 are refused, and those with "New" need a confirmation. */
async function save(question: SaveQuestion): Promise<object> {
  // `allowsKnown` exempts values that are still as they were read. With stored notes "Bad" and the
  // new name "Press", the notes equal `asRead` and bring no error, so the name can be saved.
  const { record: edited, asRead = {}, isConfirmed, allowsKnown, dataValidationRules } = question;
  // Nothing is judged or stored before `rules` resolves. A test that replaces it can change the
  // page while a save is under way.
  await rules;
  // Without validation rules nothing is refused. The message contains markup, and the tests expect
  // its text without the tags.
  const findings = (isBroken: boolean) =>
    isBroken && dataValidationRules?.length ? [{ message: "Choose <b>another</b> name" }] : [];
  // The first pattern yields the errors and the second the warnings. "Bad pump" gives one error
  // and no warning, "New pump" the reverse, and "Ne" neither. `String` turns null into "null",
  // which matches neither pattern.
  const [errors, warnings] = [/^(Bad|2099)/, /^New/].map((start) =>
    findings(
      ["Name", "Notes", "Installed"].some(
        (name) => start.test(String(edited[name])) && !(allowsKnown && edited[name] === asRead[name]),
      ),
    ),
  );
  // A confirmation gets past warnings but not past errors. In both cases the function returns
  // before it touches `saved` or `stored`.
  if (errors!.length > 0 || (warnings!.length > 0 && !isConfirmed)) return { errors, warnings, isSaved: false };
  // Compared with the values as read, not with the row in `stored`. If the question brings no
  // `asRead`, each defined value counts as a change.
  const changed = Object.entries(edited).filter(([name, value]) => value !== asRead[name]);
  // A save without changes adds nothing, so an empty `saved` means that no value has changed, not
  // that no save was requested.
  if (changed.length > 0) saved.push(Object.fromEntries(changed));
  // The whole edited record replaces the row, not just its changes. Later reads get a copy of it.
  stored.set(edited.Id, edited as StoredRecord);
  return { errors: [], warnings: [], isSaved: true };
}

// Returns the same `DESCRIBE` object each time, so a change made to it in place also reaches a
// page that is already open. One empty rule is enough to make `save` judge. The lower-case ids
// match the pump's "machine".
answer("ASTERWELL.GET_PAGELAYOUT", () => ({
  DescribeResult: DESCRIBE,
  dataValidationRules: [{}],
  describeLayoutResult: {
    recordTypeMappings: ["Machine", "Part"].map((name) => ({ name, recordTypeId: name.toLowerCase() })),
  },
}));
answer("ASTERWELL.GET_PAGEDATA", async ({ id }: { id: string }) => {
  // Copied before the wait: the answer shows the record as it was when asked for, even if a save
  // comes in between. The copy also keeps the page's edits out of `stored`. A missing record gives
  // undefined, which the page takes as gone.
  const row = structuredClone(stored.get(id));
  await reading;
  return row;
});
// Supplies the names for references. A record that isn't stored is called by its id, so "hall"
// becomes "The hall"; a stored one gets its current name, which shows whether a save came first.
answer("ASTERWELL.GET_RECORDS", ({ id }: { id: string }) => [
  { Id: id, Name: `The ${stored.get(id)?.["Name"] ?? id}` },
]);
answer("ASTERWELL.SAVE_RECORD", save);

beforeEach(async () => {
  prepareToolkit();
  clearScreen();
  await savesEnd("pump"); // saves of the previous test
  takeCaptionsAsText();
  nameWidgets();
  AbstractApplication.currentApp = new AbstractApplication();
  // Only after `savesEnd`: a save still under way would otherwise put the previous test's record
  // into the new map.
  stored = new Map([PUMP, SEAL].map((row) => [row.Id, row as StoredRecord]));
  saved = [];
  held.clear();
  // Opens all three gates again, so that a promise from an earlier test can't block the page that
  // is opened next.
  rules = writing = reading = Promise.resolve();
  await openPage();
});

/**
 * Tests also call this to imitate a restart. The screen is cleared and a new page is built, while
 * `stored`, `saved`, `held` and the browser's local storage stay as they are.
 */
async function openPage(): Promise<void> {
  clearScreen();
  // Replaces the tree's way of waiting for the technician: it polls until nobody is typing and no
  // popup is open. The tests about a new configuration depend on this.
  const workEnds = (isTyping: () => boolean) => expect.poll(() => isTyping() || isPopupOpen()).toBe(false);
  const names = { updateRecordName() {}, updateRecordWithErrorStar() {} };
  const tree = Object.assign(new InstalledBase(), { installedBase: new InstalledBase(), workEnds, ...names });
  // A bare dispatcher is enough here: tests announce a new configuration by triggering
  // "MODEL.UPDATE" on it.
  const meta = new EventDispatcher() as Metamodel;
  const information = RecordInformation.create();
  record = RecordPage.create({ tree: tree as object as IBTree, meta, parentPanelContext: information });
  information.tabPanel.add(record);
  viewport().add(information);
  await record.showNode(node("pump"));
}

// "Machine" has `available: false` in the describe, so it is missing from the options, but the
// pump already has this type and must still show it.
it("offers only record types that the office lets the technician choose, and shows also others", async () => {
  const kind = page.getByRole("combobox", { name: "Kind" });
  await expect.element(kind).toHaveValue("Machine");
  await userEvent.click(kind);
  await expect
    .poll(() =>
      page
        .getByRole("option")
        .elements()
        .map(({ textContent }) => textContent?.trim()),
    )
    .toEqual(["Part"]);
});

it("saves nothing while records are only looked at", async () => {
  // Passes through an empty record and a filled one. Each Tab moves the focus on, and leaving a
  // field makes the view look for edits; values that were only shown must not count as such.
  for (const id of ["seal", "pump"]) {
    await record.showNode(node(id));
    for (const _ of DESCRIBE.fields) await userEvent.tab();
  }
  await expect.element(page.getByRole("combobox", { name: "Site" })).toHaveValue("The hall");
  await expect.element(page.getByRole("combobox", { name: "Condition" })).toHaveValue("Worn");
  stored.set("pump", { ...PUMP, Status: "Retired" } as StoredRecord); // no options are offered with this status
  await record.refreshData();
  await userEvent.tab();
  // The new status offers neither option, yet the stored values keep their labels and aren't
  // cleared, since only an edit of the status clears what depends on it.
  await expect.element(page.getByRole("combobox", { name: "Options" })).toHaveValue("Heating!;Cooling!");
  expect(saved).toEqual([]);
});

it("saves what was typed for the record that it was typed for", async () => {
  await userEvent.fill(field("Name"), "Dosing pump");
  // The name field hasn't been left yet. The view has to take the text for the pump before the
  // seal's values replace it.
  await record.showNode(node("seal"));
  await expect.element(field("Name")).toHaveValue("Seal");
  const wear = page.getByRole("textbox", { name: "Wear" });
  await userEvent.fill(wear, "3.5");
  stored.set("seal", { ...SEAL, Status: "Retired" } as StoredRecord);
  await record.refreshData(); // as happens after a sync
  await expect.element(page.getByRole("combobox", { name: "Status" })).toHaveValue("Retired!");
  // Reading the same record again refreshes only fields whose content is as given. The status is
  // replaced, and the half-finished number stays.
  await expect.element(wear).toHaveValue("3.5");
  await userEvent.tab();
  await expect.poll(() => saved).toEqual([{ Name: "Dosing pump" }, { Wear: 3.5 }]);
});

it("refers to a record by the name that is just being saved", async () => {
  const answered = new Deferred();
  rules = answered;
  stored.set("seal", { ...SEAL, Site: "pump" } as StoredRecord);
  await userEvent.fill(field("Name"), "Dosing pump");
  // Has to return while the pump's save still waits for `rules`, or the next line would never be
  // reached. Until that save is through, the stored name is "Pump", so the reference would read
  // "The Pump" if it were settled too early.
  await record.showNode(node("seal"));
  answered.resolve();
  await expect.element(page.getByRole("combobox", { name: "Site" })).toHaveValue("The Dosing pump");
});

it("writes a text down while the cursor stands behind it, leaves it alone, and saves it once the field is left", async () => {
  const notes = field("Notes");
  // The space at the end matters: if the refresh wrote the text anew without it, the words typed
  // next would give "Leaksa lot".
  await userEvent.fill(notes, "Leaks ");
  await expect.poll(() => held.size).toBe(1);
  stored.set("pump", { ...PUMP, Wear: 20 } as StoredRecord);
  await record.refreshData();
  // The percent field has a scale of 2, so 20 appears as "20.00". That the refresh arrived here
  // proves that the notes were spared and not merely not reached yet.
  await expect.element(page.getByRole("textbox", { name: "Wear" })).toHaveValue("20.00");
  expect(saved).toEqual([]);
  await userEvent.keyboard("a lot");
  await expect.element(notes).toHaveValue("Leaks a lot");
  await userEvent.tab();
  // The new `Wear` is absent: a value that comes with a refresh counts as read, not as an edit.
  await expect.poll(() => saved).toEqual([{ Notes: "Leaks a lot" }]);
  await expect.poll(() => held.size).toBe(0);
});

it("saves what was being typed when the power went", async () => {
  await userEvent.fill(field("Notes"), "Leaks");
  // The text must be in the cache before the page goes, since the field is never left. The new
  // page then restores and saves it without any further input.
  await expect.poll(() => held.size).toBe(1);
  await openPage();
  await expect.element(field("Notes")).toHaveValue("Leaks");
  await expect.poll(() => saved).toEqual([{ Notes: "Leaks" }]);
  await expect.poll(() => held.size).toBe(0);
});

it.each([
  ["this version", (values: Values) => ({ edited: values })],
  ["an earlier version", (values: Values) => values],
])("saves what a page of %s had no time for when it was closed", async (_, leave) => {
  const info = { objectName: "Installed_Product__c", meta: [], dataValidationRules: [] };
  // One entry consists of the record's info, the values as read and the edit. The edit is either
  // wrapped in `edited` or the bare values, and the page must accept both.
  const left = [info, PUMP, leave({ ...PUMP, Notes: "Leaks" })];
  localStorage.setItem("explorer.unfinished-edits", JSON.stringify([left]));
  await openPage();
  await expect.poll(() => saved).toEqual([{ Notes: "Leaks" }]);
});

it("asks about a text that others have replaced while it was typed, also when the power went before the field was left", async () => {
  const asRead: unknown[] = [];
  // Notes down what each save claims to have read. This listener gives no answer, so `save` still
  // does that.
  const whatWasRead = ({ asRead: { Notes, LastModifiedDate } = {} }: SaveQuestion) =>
    asRead.push([Notes, LastModifiedDate]);
  EventBus.getInstance().bind("ASTERWELL.SAVE_RECORD", ({ data }: Event) =>
    whatWasRead((data as { request: SaveQuestion }).request),
  );
  const others = { ...PUMP, Notes: "Tight", LastModifiedDate: "later" } as object as StoredRecord;
  for (const isOff of [false, true]) {
    stored.set("pump", PUMP as object as StoredRecord);
    await record.refreshData();
    await userEvent.fill(field("Notes"), "Leaks");
    // Without this wait the page could be closed before the text is in the cache. The other round
    // needs none, because its page stays open.
    if (isOff) await expect.poll(() => held.size).toBe(1);
    stored.set("pump", others);
    await (isOff ? openPage() : record.refreshData());
    await userEvent.tab();
    // `splice(0)` returns the saves and empties the list, so that the second round starts from
    // nothing.
    await expect.poll(() => saved.splice(0)).toEqual([{ Notes: "Leaks" }]);
  }
  // Both saves must name the notes from before the typing began and no modification date. "Tight"
  // or "later" here would mean that the newer row had become the basis, and the conflict would go
  // unnoticed.
  expect(asRead).toEqual([
    [PUMP.Notes, undefined],
    [PUMP.Notes, undefined],
  ]);
});

// The view leaves an empty required field out of what it holds, so the pause brings no save
// without a name. "Press" is then the only change.
it("keeps a required name until another one has been typed", async () => {
  await userEvent.clear(field("Name"));
  await new Promise((pass) => setTimeout(pass, 700)); // longer than the pause after which typed text is saved
  expect(saved).toEqual([]);
  await userEvent.fill(field("Name"), "Press"); // filled at once, since a slow machine might pause between letters
  await userEvent.tab();
  await expect.poll(() => saved).toEqual([{ Name: "Press" }]);
});

it("says what it can't store in the technician's language, and shows it in no other record", async () => {
  globalThis.$TR = Object.assign(new Translation(), { "{{name}} could not be saved.": "Nicht gespeichert: {{name}}" });
  // Both values break the describe's limits: the notes have 29 characters where 20 are allowed,
  // and 1250.5 has four digits before the point where a precision of 5 and a scale of 2 leave
  // three. They came with the record, so they are shown and not complained about.
  stored.set("pump", { ...PUMP, Notes: "Longer than the office allows", Wear: 1250.5 } as object as StoredRecord);
  await record.refreshData();
  await record.refreshData();
  const wear = page.getByRole("textbox", { name: "Wear" });
  const parts = page.getByRole("textbox", { name: "Parts" });
  await expect.element(field("Notes")).toHaveValue("Longer than the office allows");
  await expect.element(wear).toHaveValue("1250.50");
  // Also four digits, but typed this time, so it can't be stored and is named in the message
  // below.
  await userEvent.fill(wear, "1013");
  const isMarked = () => parts.element().closest(".x-invalid") !== null;
  await userEvent.fill(parts, "1.5");
  await userEvent.tab();
  expect(isMarked()).toBe(true);
  // Text that can't be stored isn't "as given" either, so the refresh leaves it in the field for
  // the technician to correct.
  await record.refreshData();
  await expect.element(parts).toHaveValue("1.5");
  await record.showNode(node("seal"));
  await expect.element(parts).toHaveValue("");
  expect(isMarked()).toBe(false);
  // The loss is reported only when another record comes. `Wear` has a demand to explain, which
  // follows in brackets, while `Parts` has just its label.
  const loss = "Nicht gespeichert: Pump: Parts, Wear (at most 3 digits before the point)";
  await expect.element(page.getByText(loss)).toBeVisible();
  expect(saved).toEqual([]);
});

it("keeps the day that is being typed or chosen while the record is read anew", async () => {
  const installed = page.getByRole("combobox", { name: "Installed", exact: true });
  await userEvent.fill(installed, "2009-6-");
  stored.set("pump", { ...PUMP, Installed: "2021-03-14" } as StoredRecord);
  await record.refreshData();
  await userEvent.keyboard("3{Enter}");
  // The refresh came between "2009-6-" and "3". The whole day is saved in its stored form, with
  // zeros filled in, and not the 14th that was read meanwhile.
  await expect.poll(() => saved.splice(0)).toEqual([{ Installed: "2009-06-03" }]);
  await userEvent.keyboard("{Enter}");
  // The day is picked but not yet confirmed with "Done". The next refresh must not reset the
  // calendar to the record's new date; the 20th belongs to June 2009, the month typed before.
  await userEvent.click(page.getByText("20", { exact: true }));
  stored.set("pump", { ...PUMP, Installed: "2021-03-16" } as StoredRecord);
  await record.refreshData();
  await userEvent.click(page.getByRole("button", { name: "Done" }));
  await expect.poll(() => saved).toEqual([{ Installed: "2009-06-20" }]);
});

it("opens what depends on another choice, and offers what goes with that", async () => {
  const choose = async (name: string, choice: string) => {
    await userEvent.click(page.getByRole("combobox", { name }));
    await userEvent.click(page.getByRole("option", { name: choice }));
  };
  await choose("Status", "Retired!");
  // `Condition` and `Options` both have `Status` as their controller, so they are emptied by the
  // same edit and arrive in one save.
  await expect.poll(() => saved).toEqual([{ Status: "Retired", Condition: "", Options: "" }]);
  await userEvent.click(page.getByRole("combobox", { name: "Options" }));
  await expect.element(page.getByRole("option", { name: "Heating!" })).not.toBeInTheDocument();
  // Without a status, but with a condition and options that go with "Installed". Choosing that
  // status must therefore clear neither.
  stored.set("pump", { ...PUMP, Status: null, Condition: "Good" } as StoredRecord);
  await record.refreshData();
  await choose("Status", "Installed!");
  await choose("Condition", "Good!"); // the value that has stayed
  await expect.poll(() => stored.get("pump")).toMatchObject({ Condition: "Good", Options: PUMP.Options });
});

it("shows what the rules object to, and asks for a word where they only warn", async () => {
  await userEvent.fill(field("Name"), "Bad pump");
  await userEvent.tab();
  await expect.element(page.getByRole("alert")).toHaveTextContent("Error(s)Choose another name");
  await record.refreshData();
  await expect.element(field("Name")).toHaveValue("Bad pump");
  await userEvent.fill(field("Notes"), "Three");
  await userEvent.tab();
  // The refused name is still on the page, yet the valid notes are saved without it.
  await expect.poll(() => saved).toEqual([{ Notes: "Three" }]);
  await userEvent.fill(field("Name"), "New pump");
  await new Promise((pass) => setTimeout(pass, 700)); // longer than the pause after which typed text is saved
  await userEvent.tab();
  await userEvent.click(page.getByRole("button", { name: "Ok" }));
  await expect.poll(() => saved).toEqual([{ Notes: "Three" }, { Name: "New pump" }]);
  await expect.element(page.getByRole("alert")).not.toBeInTheDocument();
  await userEvent.fill(field("Notes"), "Bad");
  await userEvent.fill(field("Name"), "Press");
  await userEvent.tab();
  await expect.element(page.getByText("Press", { exact: true })).toBeVisible(); // the name is valid, so it has been stored
  // The refused notes are lost with the change of record, and the message calls the record by its
  // new name, "Press", which has been stored by then.
  await record.showNode(node("seal"));
  await expect.element(page.getByText("Press: Notes")).toBeVisible();
  await userEvent.click(page.getByRole("button", { name: "Ok" }));
});

it("asks what another module wants to know about the record, and has it save once the technician has agreed", async () => {
  const names: unknown[] = [];
  // Hides the outer `save` within this test. It is the handler that the other module passes along,
  // and it receives the edited record as its third argument.
  const save = (_object: string, _fields: unknown, { __r }: EditedRecord) => names.push(__r["Name"]);
  const view = record.getInnerItems().find((item) => item instanceof RecordView)!;
  const alert = page.getByRole("alert");
  const warnings = [{ message: "Is it <b>really</b> <img src=x> here?" }];
  view.showErrorConfirmation({ warnings, okCallBack: { handler: save as never } });
  await expect.element(alert).toHaveTextContent("Warning(s)Is it really here?");
  await userEvent.click(page.getByRole("button", { name: "Ok" }));
  await expect.element(alert).not.toBeInTheDocument();
  expect(names).toEqual(["Pump"]);
  view.showErrorConfirmation({ errors: [{ message: "It isn't here" }] });
  await expect.element(alert).toHaveTextContent("Error(s)It isn't here");
  view.hideErrorConfirmation();
  await expect.element(alert).not.toBeInTheDocument();
});

it("shows what an action or a sync has changed beside an edit to which the rules object, and judges anew", async () => {
  stored.set("pump", { ...PUMP, Notes: "Bad" });
  await openPage();
  await userEvent.fill(field("Name"), "New pump");
  await userEvent.tab();
  // The stored notes cause the error and the new name a warning. Once the notes read "Inspected",
  // only the warning is left, and "Ok" can save the name.
  await expect.element(page.getByRole("alert")).toHaveTextContent("Error(s)");
  stored.set("pump", { ...PUMP, Notes: "Inspected" });
  await record.refreshData();
  await expect.element(field("Notes")).toHaveValue("Inspected");
  await expect.element(field("Name")).toHaveValue("New pump");
  await expect.element(page.getByRole("alert")).toHaveTextContent("Warning(s)");
  await userEvent.click(page.getByRole("button", { name: "Ok" }));
  await expect.poll(() => saved).toEqual([{ Name: "New pump" }]);
});

it("doesn't say of an edit that it is lost for what the record lacked before", async () => {
  stored.set("pump", { ...PUMP, Notes: "Bad" });
  await openPage();
  await userEvent.fill(field("Name"), "Press");
  await record.showNode(node("seal"));
  const dialog = page.getByRole("alertdialog");
  // Anchored at both ends, so the dialog may contain nothing else, in particular no line saying
  // that an edit couldn't be saved: the name was stored, and only the old notes are objected to.
  await expect.element(dialog).toHaveTextContent(/^Error\(s\)\s*Press\s*Choose another name\s*Ok$/);
  expect(saved).toEqual([{ Name: "Press" }]);
  await userEvent.click(dialog.getByRole("button", { name: "Ok" }));
});

it("takes back only what the rules warn of", async () => {
  await userEvent.fill(field("Name"), "New pump");
  await userEvent.tab();
  const cancel = page.getByRole("button", { name: "Cancel" });
  await expect.element(cancel).toBeVisible();
  await userEvent.fill(field("Notes"), "Three");
  await userEvent.click(cancel); // which also leaves the field
  await expect.element(field("Name")).toHaveValue("Pump");
  await expect.element(field("Notes")).toHaveValue("Three");
  await expect.element(page.getByRole("alert")).not.toBeInTheDocument();
  expect(saved).toEqual([{ Notes: "Three" }]);
});

// Each beginning would be acceptable by itself: "Ne" matches no rule, 1 is a whole number and
// 2009-6-3 is a day. The full texts aren't: "New pump" brings a warning, 1.5 is no whole number,
// and June has no 31st.
it.each([
  ["textbox", "Name", "Ne", "w pump"], // the rules warn about this name
  ["textbox", "Parts", "1", ".5"],
  ["combobox", "Installed", "2009-6-3", "1"],
] as const)("saves no beginning of a text that can't stay: %s %s", async (role, name, begun, rest) => {
  const input = page.getByRole(role, { name: new RegExp(`^${name}`) });
  await userEvent.fill(input, begun);
  // Proves that the beginning was written to the cache, from where it must not get into the
  // record.
  await expect.poll(() => held.size).toBe(1);
  await userEvent.keyboard(rest);
  await userEvent.tab();
  if (name === "Name") await userEvent.click(page.getByRole("button", { name: "Cancel" }));
  await expect.poll(() => held.size).toBe(0);
  expect([saved, stored.get("pump")]).toEqual([[], PUMP]);
});

it("writes down what is typed into a field while the database is still busy with the one before", async () => {
  const answered = new Deferred();
  await userEvent.fill(field("Name"), "Press");
  await expect.poll(() => held.size).toBe(1);
  writing = answered;
  // Filling the notes leaves the name, whose save then clears its cache entry and has to wait for
  // `writing`. The notes are typed during that wait and must be written down once it ends.
  await userEvent.fill(field("Notes"), "Three");
  await new Promise((pass) => setTimeout(pass, 700)); // longer than the pause after which typed text is saved
  answered.resolve();
  await expect.poll(() => JSON.stringify([...held.values()])).toContain("Three");
});

it("keeps the office's newer text in place of one that is taken back", async () => {
  await userEvent.fill(field("Name"), "Ne");
  stored.set("pump", { ...PUMP, Name: "From the office" } as StoredRecord);
  await record.refreshData();
  await userEvent.keyboard("w pump");
  await userEvent.tab();
  await userEvent.click(page.getByRole("button", { name: "Cancel" }));
  // Not "Pump", which was the name when the typing began: taking an edit back leads to the
  // record's latest value.
  await expect.element(field("Name")).toHaveValue("From the office");
  expect(stored.get("pump")).toMatchObject({ Name: "From the office" });
});

it("leaves alone what is typed while the record is read anew, after a sync or after something was taken back", async () => {
  // Keeps the record's answer back while `act` runs, then lets it arrive and gives the page 100 ms
  // to show it. The row is copied when it is asked for, so it can be older than what `act` types
  // or saves.
  const read = async (act: () => Promise<void>) => {
    const arrived = new Deferred();
    reading = arrived;
    await act();
    arrived.resolve();
    await new Promise((pass) => setTimeout(pass, 100));
  };
  await read(async () => {
    // Not awaited, since it can't end before `reading` resolves, which happens only after `act`
    // has returned.
    void record.refreshData();
    await userEvent.fill(field("Notes"), "Three");
    await userEvent.tab();
    await expect.poll(() => saved).toEqual([{ Notes: "Three" }]);
  });
  await expect.element(field("Notes")).toHaveValue("Three");

  await userEvent.fill(field("Name"), "New pump");
  await userEvent.tab();
  const cancel = page.getByRole("button", { name: "Cancel" });
  await expect.element(cancel).toBeVisible();
  await read(async () => {
    await userEvent.click(cancel);
    await userEvent.fill(field("Notes"), "Four");
  });
  await expect.element(field("Notes")).toHaveValue("Four");
  await userEvent.tab();
  await expect.poll(() => stored.get("pump")).toMatchObject({ Name: "Pump", Notes: "Four" });
  await expect.element(field("Name")).toHaveValue("Pump");
});

it("asks nothing about a record that has been deleted, and keeps nothing of it", async () => {
  await userEvent.fill(field("Name"), "New pump");
  await userEvent.tab();
  await expect.element(page.getByRole("button", { name: "Ok" })).toBeVisible();
  // Announces the deletion while the question is still open. The page has to drop the question and
  // the cached edit together.
  record.tree.fire("node_deleted", "pump");
  await record.showNode(node("seal"));
  expect(held.size).toBe(0);
  await record.__finish(); // would wait for an answer if there were a question
});

it("keeps an edit whose rules answer after another record has come", async () => {
  const answered = new Deferred();
  rules = answered;
  await userEvent.fill(field("Name"), "New pump");
  // Not awaited yet: the rules are to answer while the change of record is under way. The question
  // then has to appear apart from the page, which shows the seal, and its "Ok" must still save the
  // pump.
  const shown = record.showNode(node("seal"));
  answered.resolve();
  await shown;
  await expect.element(page.getByRole("alert")).not.toBeInTheDocument();
  await expect.element(page.getByText("New pump")).toBeVisible();
  await userEvent.click(page.getByRole("button", { name: "Ok" }));
  await expect.poll(() => saved).toEqual([{ Name: "New pump" }]);
  await expect.element(field("Name")).toHaveValue("Seal");
});

it("leaves the page to whoever types or chooses while the office's new configuration comes, and then follows it", async () => {
  const configure = async () => {
    record.meta.triggerEvent(new Event("MODEL.UPDATE", record.meta));
    // Long enough for the page to rebuild its fields if it didn't wait for the technician; the
    // typing that follows would then miss its field.
    await new Promise((pass) => setTimeout(pass, 200));
  };
  await userEvent.click(field("Name"));
  // Remembers the element itself, because a locator would find the new field just as well. Once it
  // is disconnected, the fields have been created anew.
  const before = field("Name").element();
  await userEvent.keyboard("{End} by");
  await configure();
  await userEvent.keyboard(" the door");
  await userEvent.click(page.getByRole("combobox", { name: "Status" }));
  await configure();
  await userEvent.click(page.getByText("Retired!"));
  await expect.poll(() => stored.get("pump")).toMatchObject({ Name: "Pump by the door", Status: "Retired" });
  // Ends the typing, so that the tree's `workEnds` resolves and the postponed rebuild can start.
  (document.activeElement as HTMLElement).blur();
  await expect.poll(() => before.isConnected).toBe(false);
  await expect.element(field("Name")).toHaveValue("Pump by the door");
});

it("keeps an edit to which the rules object on the page, and in the cache, when the office's new configuration comes", async () => {
  const alert = page.getByRole("alert");
  await userEvent.fill(field("Name"), "Bad pump");
  await userEvent.tab();
  await expect.element(alert).toBeVisible();
  (document.activeElement as HTMLElement).blur();
  const before = field("Name").element();
  record.meta.triggerEvent(new Event("MODEL.UPDATE", record.meta));
  await expect.poll(() => before.isConnected).toBe(false);
  await expect.element(alert).toBeVisible();
  await expect.element(field("Name")).toHaveValue("Bad pump");
  // The record still exists, so no dialog may call the edit lost, and its one cache entry must
  // remain.
  expect([page.getByRole("alertdialog").query(), held.size]).toEqual([null, 1]);
});

it.each([
  { what: "that the rules forbid", name: "Bad pump", when: "the office's new configuration comes" },
  { what: "that the rules warn of", name: "New pump", when: "the tree is read anew" },
])("says which edit $what is lost, and forgets it, when $when and its record has gone", async ({ name, when }) => {
  await userEvent.fill(field("Name"), name);
  await userEvent.tab();
  await expect.element(page.getByRole("alert")).toBeVisible();
  (document.activeElement as HTMLElement).blur();
  stored.delete("pump");
  // The wording of `when` picks the event, so a change to the test's title can change what is
  // tested.
  if (when.includes("tree")) record.tree.fire("reset");
  else record.meta.triggerEvent(new Event("MODEL.UPDATE", record.meta));
  const message = page.getByRole("alertdialog");
  await expect.element(message).toHaveTextContent(`${name}: Name`);
  await userEvent.click(message.getByRole("button"));
  await expect.poll(() => held.size).toBe(0);
});

it("tells only whoever chooses a record that it has gone, and nobody whose sync has taken it away", async () => {
  const showQuickMessage = vi.fn();
  Object.assign(AbstractApplication.currentApp!, { showQuickMessage });
  stored.delete("pump");
  record.meta.triggerEvent(new Event("MODEL.UPDATE", record.meta));
  // The node's text in place of the record's name shows that the page has noticed the loss. Only
  // after that does it mean something that no message has come.
  await expect.element(page.getByText("pump", { exact: true })).toBeVisible();
  expect(showQuickMessage).not.toHaveBeenCalled();
  await record.showNode(node("pump"));
  expect(showQuickMessage).toHaveBeenCalledOnce();
});

it("lets nobody type into records that the office alone may change, but into new ones", async () => {
  stored.set("seal_local_1", { ...SEAL, Id: "seal_local_1", Name: "Own" } as StoredRecord);
  // Changes the describe in place, and `beforeEach` doesn't undo it. The fields stay locked for
  // any test placed after this one.
  Object.assign(DESCRIBE, { updateable: false });
  const isOpen = async (id: string, name: string) => {
    await record.showNode(node(id));
    await expect.element(field("Name")).toHaveValue(name);
    // A locked field lies within an `inert` element, which the browser keeps from focus and input.
    return !field("Name").query()?.closest("[inert]");
  };
  expect([await isOpen("seal_local_1", "Own"), await isOpen("pump", "Pump")]).toEqual([true, false]);
  // With both rights gone, `RecordView` treats the object as the office's own when it creates the
  // fields for the new configuration.
  Object.assign(DESCRIBE, { createable: false });
  record.meta.triggerEvent(new Event("MODEL.UPDATE", record.meta));
  await expect.poll(() => field("Name").query()?.closest("[inert]")).toBeTruthy();
});
