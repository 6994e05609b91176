/*
 * Opens the lookup dialog over an edit page in a browser and uses it as a technician would, by
 * taps and keys. `open` builds the page, answers the searches through the engine and waits for the
 * one that the dialog starts by itself. The tests then give the engine other answers, search again
 * and look at the rows, the messages and what the page gets back. The page's `restore` passes the
 * chosen record to a mock that the tests share.
 */
import { afterEach, expect, it, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { DatetimeUtil } from "#lib/datetimeutils";
import { KLOR } from "#lib/utils";
import type { ConcreteConsoleApp, RestoreData } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import type {
  LookupAnswer,
  LookupQuestion,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import { clearScreen } from "#modules/com.tarvonel.client.ui.components.modern/src/testing/page";
import { viewport } from "#toolkit/toolkit";
import { TransactionView } from "../api.ts";
import "../lookupview.ts";
import { showPage } from "../testing/page-on-screen.ts";
import { LookupView } from "./lookup-view.ts";
import { MultiLookupView } from "./multi-lookup-view.ts";

afterEach(clearScreen);

interface Contact {
  Id: string;
  Name: string | null;
  Account: string;
  /** A whole number, as the device stores it. */
  Calls?: string;
}

const ANNA: Contact = { Id: "1", Name: "Anna", Account: "Dairy", Calls: "10" };
const BEN: Contact = { Id: "2", Name: "Ben", Account: "Dairy", Calls: "9" };
/**
 * Has neither a name nor a number of calls, so it shows what the dialog does with a record that
 * lacks the field it is named by.
 */
const NEW: Contact = { Id: "transient_local_3", Name: null, Account: "Brewery" };

const filter = (key: string, more = {}) => ({
  key,
  filterName: key,
  allowOverride: "true",
  defaultOn: "false",
  ...more,
});

/**
 * Builds an answer as the engine gives it: the result fields in their order, then each record as a
 * list of keys and values. The account also gets an id made from its name, so "Dairy" comes with
 * "Dairy-id".
 */
function answerWith(contacts: Contact[], advFilters: object[] = []): LookupAnswer {
  const fields = ["Name", "Account", "Calls"].map((name, at) => ({
    ZAVAZ__Field_Name__c: name,
    ZAVAZ__Sequence__c: at,
    ZAVAZ__Search_Object_Field_Type__c: "Result",
  }));
  const data = contacts.map(({ Id, Name, Account, Calls }) => ({
    FieldMap: Object.entries({ Id, Name, Account, Calls, Account__key: `${Account}-id` }).map(([key, value]) => ({
      key,
      value,
    })),
  }));
  const namedSearch = [{ namedSearchHdr: {}, namedSearchDetails: [{ fields }] }];
  return { namesearchinfo: { namedSearch }, data, advFilters } as unknown as LookupAnswer;
}

/**
 * The page under the dialog. What the dialog hands back arrives in `restore`, so a call of the
 * mock means that a record was chosen.
 */
class EditPage extends TransactionView {
  override restore({ data }: RestoreData): void {
    chosen(data);
  }
}

const chosen = vi.fn();

/** Opens a lookup over a page. Every search is answered by `search`. */
async function open(search: (question: LookupQuestion) => LookupAnswer | Promise<LookupAnswer>, options = {}) {
  // The mock is shared by the tests, so calls from an earlier one have to be forgotten before a
  // test can say that nothing was chosen.
  chosen.mockReset();
  const { engine, model } = await showPage({
    fields: [
      { name: "Company", label: "Account" },
      { name: "Met", dataType: "datetime" },
      { name: "Calls", dataType: "int" },
      {
        name: "Contact",
        dataType: "reference",
        fieldDetail: {
          ZAVAZ__Related_Object_Name__c: "Contact",
          ZAVAZ__Related_Object_Name_Field__c: "Name",
          ZAVAZ__Lookup_Context__c: "Company",
          ZAVAZ__Lookup_Query_Field__c: "Account",
          ZAVAZ__Override_Related_Lookup__c: true,
        },
      },
    ],
    record: { Company: "Dairy" },
  });
  // The check for a connection is rejected, so the dialog takes the device to be offline.
  const manager = { bind() {}, unbind() {}, checkConnectivity: () => new KLOR.Deferred().reject() };
  const find = (name: string) => (name === "com.tarvonel.client.syncmanager" ? manager : undefined);
  vi.spyOn(KLOR.getClient(), "getServiceInstance").mockImplementation(find as never);
  const questions: LookupQuestion[] = [];
  // Notes each question before answering it. A test that gives the engine another answer for this
  // request replaces this function too, and `questions` then stops growing.
  engine.answer("DPXDELIVERY.GET_LOOKUPCONFIG", (question) => {
    questions.push(question);
    return search(question);
  });
  // The mere presence of the callback among the options decides which dialog is opened.
  const Lookup = "addMultpleNewHandlerCallback" in options ? MultiLookupView : LookupView;
  // Has just what the page and the dialog call. `build` runs the work at once, and `createView`
  // makes the lookup whatever view it is asked for.
  const console = {
    showSpinner() {},
    hideSpinner() {},
    createView: () => Lookup.create({ console, deliveryEngine: engine }),
    build: (_view: unknown, work: () => void) => [work()],
    __destroyView: (view: TransactionView) => view.destroy(),
  } as unknown as ConcreteConsoleApp;
  const edit = EditPage.create({ console, deliveryEngine: engine, options: {} });
  viewport().add(edit);
  const currentLookupField = model.getHeaderMetaModel().getFieldInfo("Contact");
  edit.showViewInDialog({ view: "lookup", options: { currentLookupField, ...options } });
  // The dialog searches by itself when it opens. Waiting for that makes it question 0, so the
  // first search of a test is question 1.
  await expect.poll(() => questions.length).toBe(1);
  return { engine, questions };
}

/**
 * The first cell of a row has the name, so the tests can compare rows as a list of names.
 */
const rows = () => [...document.querySelectorAll(".dpx-lookup .x-row")].map((row) => row.children[0]!.textContent);
const tap = (name: string) => page.getByRole("button", { name, exact: true }).click();

it("searches and shows what it has found also for a module that extends it", async () => {
  const { questions } = await open(({ KeyWord }) => answerWith(KeyWord ? [BEN] : [ANNA, BEN]));
  await expect.poll(rows).toHaveLength(2);
  const lookup = viewport().down<LookupView>("dpx.delivery.lookupview")!;
  // The dialog has to get by without this button when it shows or ends a search.
  lookup.down("#toolbarCancelButton")!.destroy(); // it has a button of its own
  // Both methods are replaced on the instance and call the former ones. That works as long as the
  // dialog calls them through `this` each time.
  const { renderData, doLookup } = lookup;
  lookup.renderData = function () {
    renderData.call(this);
    heard.push("shown");
  };
  lookup.doLookup = function (keyword) {
    doLookup.call(this, `WO-${keyword}`);
  };
  const heard: string[] = [];
  lookup.applyFilter();
  await expect.poll(() => heard).toEqual(["shown"]);
  // The keyword was empty, so the replaced `doLookup` makes it "WO-". That it arrives with this
  // prefix shows that the dialog does not read the keyword from the search bar again. Any keyword
  // is answered with Ben alone.
  expect([questions.at(-1)!.KeyWord, rows()]).toEqual(["WO-", ["Ben"]]);
});

it("hands over the record that was found by keys, with the names and ids of what it refers to", async () => {
  const { questions } = await open(({ KeyWord }) => answerWith(KeyWord ? [BEN, ANNA] : []));
  await userEvent.fill(page.getByPlaceholder("Search"), "n");
  const takeWord = { key: "Enter", bubbles: true }; // as in Japanese, where the key first ends the word
  // Neither this keydown nor the keyup after it may start a search. If one did, the list of
  // questions below would have an extra entry.
  document.activeElement!.dispatchEvent(new KeyboardEvent("keydown", { ...takeWord, isComposing: true }));
  document.activeElement!.dispatchEvent(new KeyboardEvent("keyup", takeWord));
  await userEvent.keyboard("{Enter}");
  // The answer has Ben first, so this order shows that the rows are sorted by name.
  await expect.poll(rows).toEqual(["Anna", "Ben"]);
  // After a search by key, the first row has the focus. One arrow down leads from Anna to Ben, and
  // Enter chooses him.
  await userEvent.keyboard("{ArrowDown}{Enter}");
  expect(questions.map(({ KeyWord, LookupContext }) => [KeyWord, LookupContext])).toEqual([
    ["", "Dairy"],
    ["n", "Dairy"],
  ]);
  // The record itself is handed over as a reference as well, with its id as key and its name as
  // value.
  const references = { Id__key: { key: "2", value: "Ben" }, Account__key: { key: "Dairy-id", value: "Dairy" } };
  expect(chosen.mock.calls).toEqual([[{ ...BEN, ...references }]]);
});

it("sorts numbers by their size", async () => {
  await open(() => answerWith([ANNA, BEN]));
  await expect.poll(rows).toEqual(["Anna", "Ben"]);
  await page.getByRole("columnheader", { name: "Calls" }).click();
  // As text, "10" comes before "9", and Anna would stay on top. As numbers, 9 comes first, so Ben
  // does.
  await expect.poll(rows).toEqual(["Ben", "Anna"]);
});

it("keeps the rows when a search fails or is given up, whatever comes of it later", async () => {
  let answer!: (answer: LookupAnswer) => void;
  const { engine } = await open(() => answerWith([ANNA]));
  await expect.poll(rows).toEqual(["Anna"]);
  engine.answer("DPXDELIVERY.GET_LOOKUPCONFIG", () => Promise.reject(new Error("The device is busy")));
  await tap("Search");
  await expect.element(page.getByText("The search failed. Please try again.")).toBeVisible();
  expect(rows()).toEqual(["Anna"]);
  // This search stays open until the test calls `answer`, which leaves time for the cancel button
  // to appear and be tapped.
  engine.answer("DPXDELIVERY.GET_LOOKUPCONFIG", () => new Promise((resolve) => (answer = resolve)));
  await tap("Search");
  await tap("Cancel Search");
  await expect.element(page.getByPlaceholder("Search")).toBeVisible();
  await expect.poll(rows).toEqual(["Anna"]);
  // The answer to the cancelled search comes late and has other rows, so it would be noticed if it
  // were shown.
  answer(answerWith([BEN]));
  // Nothing is expected to change, so there is nothing to poll for. The pause gives a wrong update
  // the time to appear.
  await new Promise((done) => setTimeout(done, 50));
  expect(rows()).toEqual(["Anna"]);
  // A failed online search can still bring rows from the device. The dialog has to show both the
  // message and these rows.
  engine.answer("DPXDELIVERY.GET_LOOKUPCONFIG", () => ({ ...answerWith([BEN]), hasFailedOnline: true }));
  await tap("Search");
  await expect.element(page.getByText("The online search failed.")).toBeVisible();
  await expect.poll(rows).toEqual(["Ben"]);
  engine.answer("DPXDELIVERY.GET_LOOKUPCONFIG", () => answerWith([ANNA, BEN]));
  await tap("Search"); // now there is a signal
  await expect.poll(rows).toEqual(["Anna", "Ben"]);
});

it("says why it finds nothing: there is nothing, or the office has made a mistake", async () => {
  // The angle brackets show that the message is put on the page as text. Read as markup, "<mine>"
  // would vanish from it.
  const { engine } = await open(() => ({ ...answerWith([]), mistake: "Only <mine>" }));
  const complaint = page.getByText("Your office can help: Contact, Only <mine>");
  await expect.element(complaint).toBeVisible();
  engine.answer("DPXDELIVERY.GET_LOOKUPCONFIG", () => answerWith([]));
  await userEvent.keyboard("{Shift}"); // a technician takes longer: two quick taps would count as one
  await tap("Search");
  await expect.element(page.getByText("No data found")).toBeVisible();
  await expect.element(complaint).not.toBeInTheDocument();
});

it("tells people who can't see it that a search has ended, each time and without a hit as well", async () => {
  const { engine } = await open(() => answerWith([ANNA, BEN]));
  const told = page.getByRole("dialog").getByRole("status");
  await expect.element(told).toHaveTextContent("Results: 2");
  engine.answer("DPXDELIVERY.GET_LOOKUPCONFIG", () => answerWith([]));
  const said: string[] = [];
  // Watches for replaced content instead of comparing texts, because the second search ends with
  // the same words as the first. A screen reader needs a change in order to speak again.
  new MutationObserver(() => said.push(told.element().textContent)).observe(told.element(), { childList: true });
  for (const times of [1, 2]) {
    await userEvent.type(page.getByPlaceholder("Search"), "n{Enter}");
    // The count has to grow by one in each round: once after the first search and twice after the
    // second.
    await expect.poll(() => said.filter((text) => text === "Results: 0").length).toBe(times);
  }
});

it("says when there may be more records than it shows", async () => {
  const { engine } = await open(() => ({ ...answerWith([ANNA, BEN]), isFull: true }));
  const hint = page.getByText("Refine search to narrow results");
  await expect.element(hint).toBeVisible();
  // A full answer with two rows gives "first 2". The later answer with one row is complete and
  // gives just "1".
  await expect.element(page.getByRole("columnheader", { name: "Name (first 2)" })).toBeVisible();
  engine.answer("DPXDELIVERY.GET_LOOKUPCONFIG", () => answerWith([ANNA]));
  await userEvent.keyboard("{Shift}");
  await tap("Search");
  await expect.element(page.getByRole("columnheader", { name: "Name (1)" })).toBeVisible();
  await expect.element(hint).not.toBeInTheDocument();
});

it("searches with the filters that were applied, and forgets those that were only tried", async () => {
  const more = Array.from({ length: 20 }, (_, at) => filter(`Region ${at}`)); // taller than the screen
  // Mobile is off and may be changed, while Active is on and fixed. The further filters are there
  // to make the menu long.
  const filters = [filter("Mobile"), filter("Active", { defaultOn: "true", allowOverride: "false" }), ...more];
  const { questions } = await open(() => answerWith([ANNA], filters));
  await expect.poll(rows).toEqual(["Anna"]);
  await page.viewport(600, 900); // in portrait format, the button is on the left
  await tap("Filters");
  expect(document.querySelector(".dpx-filter-menu")!.getBoundingClientRect().x).toBeGreaterThanOrEqual(0);
  await page.getByLabelText("Mobile").click();
  // Closes the menu without applying, so the tick at Mobile has to be gone when it opens again.
  await userEvent.keyboard("{Escape}");
  await tap("Filters");
  await expect.element(page.getByLabelText("Mobile")).not.toBeChecked();
  await page.getByLabelText("Mobile").click();
  // Active is read-only, so this click changes nothing and the filter is still sent below.
  await page.getByLabelText("Active").click();
  await page.getByLabelText("Account: Dairy").click();
  await tap("Apply");
  await expect.poll(() => questions.length).toBe(2);
  expect(questions[1]).toMatchObject({ filtersToQuery: ["Mobile", "Active"] });
  // The box for the account was unticked, so the question no longer limits the contacts to those
  // of "Dairy".
  expect(questions[1]!.LookupContext).toBeUndefined();
});

it("adds the ticked records in their order, also one without a name", async () => {
  const addMultpleNewHandlerCallback = vi.fn();
  await open(() => answerWith([ANNA, BEN, NEW]), { addMultpleNewHandlerCallback });
  const add = page.getByRole("button", { name: "Add Selected" });
  await expect.element(add).toBeDisabled();
  // The record without a name is found by its account, "Brewery".
  for (const text of ["Ben", "Brewery"]) await page.getByText(text).click();
  await add.click();
  await expect.poll(() => addMultpleNewHandlerCallback.mock.calls.length).toBe(1);
  const [references, records] = addMultpleNewHandlerCallback.mock.calls[0]!;
  expect(references).toEqual([
    { key: "2", value: "Ben" },
    { key: NEW.Id, value: "(no name)" },
  ]);
  expect(records.map(({ Id }: Contact) => Id)).toEqual(["2", NEW.Id]);
  // Several records go to the callback from the options and not to the page's `restore`.
  expect(chosen).not.toHaveBeenCalled();
});

it("tells more of a record without choosing it, also after a request has failed", async () => {
  const { engine } = await open(() => answerWith([ANNA]));
  // The first attempt fails. The second tap below works only if the bubble is ready for another
  // attempt after that.
  engine.answer("DPXDELIVERY.GET_BUBBLEDATA", () => Promise.reject(new Error("The device is busy")));
  await tap("Info");
  await expect.element(page.getByText("This record could not be read. Please try again.")).toBeVisible();
  DatetimeUtil.setTimezone("Europe/Berlin");
  // Half past eleven at night in UTC is half past midnight in Berlin in winter. The bubble has to
  // show the next day, so a time that was not converted would be noticed.
  const bubbleinfo = Object.entries({ Mail: "anna@dairy.example", Met: "2026-12-23 23:30:00" });
  engine.answer("DPXDELIVERY.GET_BUBBLEDATA", () => ({
    bubbleinfo: bubbleinfo.map(([key, value]) => ({ key, value })),
  }));
  await tap("Info");
  await expect.element(page.getByText("anna@dairy.example")).toBeVisible();
  await expect.element(page.getByText(DatetimeUtil.getFormattedDatetime("2026-12-24 00:30:00"))).toBeVisible();
  expect(chosen).not.toHaveBeenCalled();
});
