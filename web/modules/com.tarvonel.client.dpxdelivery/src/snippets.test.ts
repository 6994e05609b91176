/*
 * Tests what happens to an order when a snippet of the org's own code changes it on the device.
 * Most tests put their code into a stored snippet through `openWithSnippet`, which then opens the
 * page; the code runs on opening, at a button or before a save, and what it returns is checked on
 * the page, in the device's database and partly after a sync. The tables of the device have to be
 * changed before the page is opened. One technician with one device serves the whole run, so tests
 * put back what they alter and forget drafts that they leave.
 */
import { expect, it, onTestFinished, vi } from "vitest";
import type { Event } from "#lib/api";
import { KLOR } from "#lib/utils";
import { sqlLiteral } from "#lib/utils/sql-literal";
import { Operation, type RequestData } from "#modules/com.tarvonel.client.mvc/src/api";
import { findObject } from "#org/crm/objects";
import { readData } from "#org/data-files";
import { removeLine } from "./screens/edit/remove-line.ts";
import type { OpenPage } from "./testing/open-page.ts";
import {
  CONFIRMED,
  configure,
  LINE,
  ORDER,
  QUANTITY,
  save,
  technician,
  writeDraft,
} from "./testing/org-and-technician.ts";

const SNIPPET = "ZAVAZ__Code_Snippet__c";

/** Opens an order after replacing the code of the snippet `name`. The code can use `order` and `parts`. */
async function openWithSnippet(name: string, code: string, order: string, process = "WO_EDIT"): Promise<OpenPage> {
  // `order` and `parts` point into `context`, so whatever the code changes in them is handed back
  // by `$RETURN(context)`. `parts` is the first detail section of the page.
  const text = `var order = context.headerRecord.records[0], parts = context.detailRecords[0]; ${code}; $RETURN(context);`;
  const where = `WHERE Name = '${name}'`;
  const [before] = technician.device.read<{ text: string }>(`SELECT ZAVAZ__Data__c AS text FROM ${SNIPPET} ${where}`);
  // The code brings quotes of its own, such as those around 'n/a', so it has to go through
  // `sqlLiteral` to be stored unharmed.
  const write = (text: string) =>
    technician.device.run(`UPDATE ${SNIPPET} SET ZAVAZ__Data__c = ${sqlLiteral(text)} ${where}`);
  write(text);
  // Registered before the page opens, so that the old text also returns when opening or a later
  // expectation fails.
  onTestFinished(() => void write(before!.text));
  return technician.open(process, order);
}

/**
 * Reads what is stored, not what the page shows. The order by Id makes two readings comparable,
 * and a new line is expected behind the old ones.
 */
const storedParts = (order: string) =>
  technician.device.read<{ Id: string; quantity: number }>(
    `SELECT Id, ${QUANTITY} AS quantity FROM ${LINE}
     WHERE ZAVAZ__Service_Order__c = '${order}' AND ZAVAZ__Line_Type__c = 'Parts' ORDER BY Id`,
  );

// In the second case the new line shares the very values of the first part, so it could be
// mistaken for that one if lines were told apart by what is in them.
it.each([
  ["out of nothing", `{ targetRecordAsKeyValue: [{ key: "ZAVAZ__Line_Type__c", value: "Parts" }] }`],
  ["out of another one", "{ targetRecordAsKeyValue: parts.records[0].targetRecordAsKeyValue }"],
])("takes a line that a snippet has made %s for no other, when it is typed in or removed", async (_, line) => {
  const order = "a0W000000000012EAA";
  const before = storedParts(order);
  const page = await openWithSnippet("Start work", `parts.records.push(${line})`, order);
  await page.press("Start work");
  // Two presses make two lines. With n lines before there are now n + 2; the last is removed, the
  // other made line gets the quantity 42, and n + 1 have to be stored in the end.
  await page.press("Start work");
  const parts = page.grid("Parts");
  await removeLine(page.engine, parts.section.layoutId, parts.lines.at(-1)!);
  parts.openLine(parts.lines.length - 1);
  parts.editors.get(QUANTITY)!.change(42);
  // Nothing is saved before the restart, so the removal and the 42 can reach the second page only
  // through the draft.
  writeDraft(page);
  await technician.restart();
  await save(await technician.open("WO_EDIT", order));
  expect(storedParts(order)).toEqual([...before, { Id: expect.any(String), quantity: 42 }]);
});

it("deletes a line that a snippet names as deleted, in all sections, and none that it only leaves out", async () => {
  // The Labour section loses its expression, so that a part may be listed there as well. The
  // deleted line then has to vanish from both sections.
  technician.device.run("UPDATE SFProcessComponent SET expression_id = '' WHERE Id = 'C_WO_EDIT_LABOUR'");
  const order = "a0W000000000012EAA";
  const before = storedParts(order);
  // The first line is taken out and named in `deleteRecID`, the last is only taken out. Of lines
  // a, b and c the snippet returns b and names a, so b and c must still be stored after the save.
  const code = "parts.deleteRecID.push(parts.records.shift().targetRecordId); parts.records.pop()";
  const page = await openWithSnippet("Start work", code, order);
  const { Id } = page.grid("Parts").lines[0]!;
  await page.press("Start work");
  expect([...page.grid("Parts").lines, ...page.grid("Labour").lines].map((line) => line.Id)).not.toContain(Id);
  await save(page);
  expect(storedParts(order)).toEqual(before.filter((line) => line.Id !== Id));
  await configure([]);
});

/** Makes the snippets that run when a page opens run before a save instead. */
function runSnippetBeforeSave(): void {
  // The events are part of the layout's JSON text, so a plain replacement of the words moves them.
  // A page opened earlier would still have its old events, hence the call before opening.
  technician.device.run(`UPDATE SFPageLayout SET page_data = replace(page_data, 'On Load', 'Before Save/Update')
    WHERE page_layout_id = 'PL_WO_EDIT'`);
  // Otherwise the page could be built from what is cached of the old layout.
  technician.device.run("DELETE FROM ClientCache WHERE key LIKE 'PURGE_ON_CONFIG_SYNC.%'");
  onTestFinished(() => configure([]));
}

// A sum that the snippet sets itself is kept, hence 7. A line that it merely leaves out of its
// answer isn't deleted and still counts.
it.each([
  ["prices", `put(parts.records[0].targetRecordAsKeyValue, "ZAVAZ__Actual_Price2__c", 100)`, 100],
  ["the sum itself", `put(order.targetRecordAsKeyValue, "ZAVAZ__Estimated_Total__c", 7)`, 7],
  ["nothing but the lines that it answers", "parts.records.pop()", 100],
])("saves the sum that follows when a snippet has just changed %s", async (_, code, sum) => {
  const order = "a0W000000000013EAA";
  runSnippetBeforeSave();
  const page = await openWithSnippet("Visit note", code, order);
  const heard: string[] = [];
  const note = ({ data }: Event<RequestData<"DPXDELIVERY.INVOKE_EVENTS">>) =>
    heard.push(...data!.request.events.map(({ eventType }) => eventType));
  page.engine.getEventBus().bind("DPXDELIVERY.INVOKE_EVENTS", note);
  const { data } = await save(page);
  // A single entry shows that the save asks for the event once and not again after the sum has
  // been worked out.
  expect(heard).toEqual(["Before Save"]);
  const stored = `SELECT ZAVAZ__Estimated_Total__c AS sum FROM ${ORDER} WHERE Id = '${order}'`;
  expect([data["ZAVAZ__Estimated_Total__c"], technician.device.read(stored)]).toEqual([sum, [{ sum }]]);
  expect(await technician.sync()).toBe(true);
  // The sync must not replace the sum either, not even the 7 that doesn't follow from the lines.
  expect(technician.device.read(stored)).toEqual([{ sum }]);
});

it("saves an order also where somebody else who hears of its events fails", async () => {
  runSnippetBeforeSave();
  const page = await technician.open("WO_EDIT", "a0W000000000013EAA");
  page.engine.getEventBus().bind("DPXDELIVERY.INVOKE_EVENTS", () => {
    throw new Error("An office's module has failed");
  });
  page.type("ZAVAZ__City__c", "Preetz");
  expect((await save(page)).data).toMatchObject({ ZAVAZ__City__c: "Preetz" });
});

it("gives the page back when an office's own way of running events never answers", async () => {
  const page = await technician.open("WO_EDIT", "a0W000000000014EAA");
  const operations = KLOR.Package("com.tarvonel.client.offline.sal.model.dpxdelivery.operations");
  const { InvokeEvent: own } = operations;
  const asked = vi.fn();
  operations.Class("InvokeEvent", Operation, { performAsync: asked });
  onTestFinished(() => {
    vi.useRealTimers();
    operations.Class("InvokeEvent", own as never);
  });
  // Only intervals stand still. Promises and timeouts go on as usual, so the page can work up to
  // the point where it waits for the answer.
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  // The failure is turned into text at once. It would count as an unhandled rejection if it came
  // before the `await` below.
  const outcome = Promise.resolve(page.press("Start work")).catch(String);
  // The clock may be moved only after the operation has been asked, or the wait for its answer
  // might not have begun. Then five minutes pass at once.
  await vi.waitFor(() => expect(asked).toHaveBeenCalled());
  vi.advanceTimersByTime(300_000);
  expect(await outcome).toContain("never said");
  page.cancel();
});

it("shows the sum that follows as soon as a button has changed prices", async () => {
  const code = `put(parts.records[0].targetRecordAsKeyValue, "ZAVAZ__Actual_Price2__c", 100)`;
  const page = await openWithSnippet("Start work", code, "a0W000000000014EAA");
  await page.press("Start work");
  expect(page.valueOf("ZAVAZ__Estimated_Total__c")).toBe(100);
  page.cancel();
});

// Without a `complaint` the total of 222 has to be taken. The fourth case only writes the same
// number differently, as 12.5 and "12.500", which is no change of a closed price; in the fifth the
// new line isn't in the org yet and so is still open.
it.each<[string, closed: "lines" | "prices" | "", code: string, complaint?: RegExp]>([
  ["a closed line", "lines", "put(part, PRICE, 100)", /^Only the office can change .*\(Actual Price\)$/],
  ["a closed field", "prices", "put(part, PRICE, 100)", /^Only the office can change .*\(Actual Price\)$/],
  ["a price that is no number", "", "put(part, PRICE, 'n/a')", /^This step did not work.*Start work$/],
  ["a closed line's own price", "lines", "put(part, PRICE, Number(get(part, PRICE)).toFixed(3))"],
  [
    "a new line beside closed ones",
    "lines",
    "parts.records.push({ targetRecordAsKeyValue: [{ key: PRICE, value: 100 }] })",
  ],
])(
  "takes a total from a snippet only if the org gets the price of each line, too: with %s",
  async (_, closed, code, complaint) => {
    const { final } = readData<{ Technician: { final: string[] } }>("rights").Technician;
    const field = findObject(LINE)!.field("ZAVAZ__Actual_Price2__c")!;
    onTestFinished(async () => {
      final.splice(0);
      field.updateable = true;
      await configure([]);
    });
    if (closed === "lines") final.push(LINE);
    field.updateable = closed !== "prices";
    // The rights are changed in the org's data first; this brings them to the device before the
    // page is opened.
    await configure([]);
    const total = "ZAVAZ__Proforma_Invoice_Amount__c";
    const page = await openWithSnippet(
      "Start work",
      `var PRICE = "${field.name}", part = parts.records[0].targetRecordAsKeyValue; ${code};
     put(order.targetRecordAsKeyValue, "${total}", 222)`,
      "a0W000000000014EAA",
    );
    const read = () => page.engine.getTargetData()!.getValueFromPath(total);
    const before = read();
    technician.messages = [];
    await page.press("Start work");
    // It is all or nothing: if one price is refused, the total from the same snippet is dropped,
    // too.
    expect(read()).toBe(complaint ? before : 222);
    const texts = technician.messages.splice(0).map(({ text }) => text);
    expect(texts).toEqual(complaint ? [expect.stringMatching(complaint)] : []);
    page.cancel();
  },
);

it("keeps corrections of what a snippet has done when the page opened, when the technician comes back from a line", async () => {
  const code = `put(order.targetRecordAsKeyValue, "ZAVAZ__City__c", "On site")`;
  const page = await openWithSnippet("Visit note", code, "a0W000000000012EAA");
  page.type("ZAVAZ__City__c", "Corrected there");
  // After the save the page reads its record again when the technician returns from the line. If
  // the snippet ran again then, the city would be "On site".
  await page.save(CONFIRMED);
  await page.visitLine(page.grid("Parts").lines[0]!.Id);
  expect(page.valueOf("ZAVAZ__City__c")).toBe("Corrected there");
  page.cancel();
});

it("keeps corrections of what a snippet has done when the page opened, and adds its line once, when the power goes", async () => {
  const code = `put(order.targetRecordAsKeyValue, "ZAVAZ__City__c", "On site"); parts.records.push({})`;
  const page = await openWithSnippet("Visit note", code, "a0W000000000012EAA");
  // The count already includes the line that the snippet has added. Were it run again on the
  // restored page, there would be one more.
  const { length: count } = page.grid("Parts").lines;
  page.type("ZAVAZ__City__c", "Corrected");
  writeDraft(page);
  await technician.restart();
  const again = await technician.open("WO_EDIT", "a0W000000000012EAA");
  expect([again.valueOf("ZAVAZ__City__c"), again.grid("Parts").lines.length]).toEqual(["Corrected", count]);
  again.engine.draft.forget();
  again.cancel();
});

it("lets a snippet prepare a new order once, and not again when the technician comes back from one of its lines", async () => {
  const events = "'$.header.pageEvents'";
  // The page for a new order gets the events of the edit page. `json()` makes the copy a part of
  // the layout's JSON instead of a text in it.
  technician.device.run(`UPDATE SFPageLayout SET page_data = json_set(page_data, ${events},
    (SELECT json(json_extract(page_data, ${events})) FROM SFPageLayout WHERE page_layout_id = 'PL_WO_EDIT'))
    WHERE page_layout_id = 'PL_WO_FOLLOWUP'`);
  technician.device.run("DELETE FROM ClientCache WHERE key LIKE 'PURGE_ON_CONFIG_SYNC.%'");
  onTestFinished(() => configure([]));
  const code = `put(order.targetRecordAsKeyValue, "ZAVAZ__City__c", "On site"); parts.records.push({})`;
  const page = await openWithSnippet("Visit note", code, "a0W000000000012EAA", "WO_FOLLOWUP");
  expect(page.valueOf("ZAVAZ__City__c")).toBe("On site");
  const { lines } = page.grid("Parts");
  page.type("ZAVAZ__City__c", "Corrected");
  await page.save(CONFIRMED);
  // The last line is the one that the snippet has added, so the visit also shows that its Id can
  // be found after the save.
  await page.visitLine(lines.at(-1)!.Id);
  expect([page.valueOf("ZAVAZ__City__c"), page.grid("Parts").lines.length]).toEqual(["Corrected", lines.length]);
  page.cancel();
});
