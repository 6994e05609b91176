/*
 * Merges randomly chosen differences into the org's configuration, puts random web services in
 * place and stores one random code snippet on the office. The merged lists are changed in place,
 * and each change leaves a function that takes it back, which the office's undo list can run
 * later. Drawing from the office's own chance ties all choices to its seed, and the diary records
 * them. Services that touch records also tell the book, so that it can still say what the records
 * should hold.
 */
import { setTimeout as wait } from "node:timers/promises";
import type { Crm } from "#org/crm/crm";
import { fullId } from "#org/crm/ids";
import { objectOf } from "#org/crm/objects";
import { parseData, readData } from "#org/data-files";
import { Refusal } from "#org/refusal";
import type { OfficeOfDay } from "./random-office.ts";
import differences from "./random-pages.yaml?raw";

const LINE = "ZAVAZ__Service_Order_Line__c";
const ORDER = "ZAVAZ__Service_Order__c";

/** Pages, lines, rules and so on, by name; things without a name are in lists. */
type Configuration = { [name: string]: Configuration | unknown[] | string };

/** Adds features to the org's pages that ordinary offices use. Returns functions that remove a feature, or bring it back. */
export async function offerRandomPages(office: OfficeOfDay): Promise<(() => void)[]> {
  const { book, chance, undo } = office;
  const all = parseData<Record<string, Configuration>>(differences);
  const chosen = Object.keys(all).filter(() => chance.happens(0.3));
  // The processes lie at the top level, beside "mappings", "rules" and "updates", so a difference
  // has to use the same names to reach them.
  const present = {
    ...readData<Configuration>("configuration/processes"),
    ...Object.fromEntries(
      ["mappings", "rules"].map((name) => [name, readData<Configuration>(`configuration/${name}`)]),
    ),
    updates: readData<unknown[]>("configuration/source-updates"),
  };
  const news = chosen.flatMap((difference) => {
    const own: OfficeOfDay["undo"] = [];
    const bring = () => add(present, all[difference]!, own);
    const take = () => {
      // Emptying the list while running it makes a second call do nothing, so the office's undo
      // may run after the feature was already taken away.
      for (const each of own.splice(0)) each();
    };
    bring();
    undo.push(take);
    // About three in ten of the chosen differences can change during the visit. The others stay
    // until the undo.
    if (chance.happens(0.7)) return [];
    const telling = (deed: string, change: () => void) => () => {
      book.diary.push(`The office ${deed} the pages where ${difference}`);
      change();
    };
    return [telling("brings back", bring), telling("takes away", take)];
  });
  book.diary.push(`Pages where ${chosen.join(", ") || "everything is as usual"}`);
  for (const name of ["DemoService.OrderSaved", "Office.Prepare", "Office.Register", "Office.Look", "Office.Check"]) {
    const kind = chance.one(Object.keys(services));
    book.diary.push(`${name} ${kind}`);
    // The service's result is returned, so a caller can wait for a slow one or get its refusal.
    office.org.webServices[name] = (id, crm) => services[kind]!(id, crm.forPrograms, office);
  }
  const snippet = chance.one(Object.keys(snippets));
  book.diary.push(`Snippets: ${snippet}`);
  const code = `var order = context.headerRecord.records[0], lines = context.detailRecords[0]; ${snippets[snippet]}`;
  const text = `${HELP} ${code}; $RETURN(context);`;
  const OwnerId = fullId("005#1"); // the technician: records of the dispatcher stay at the org
  await office.office.add("ZAVAZ__Code_Snippet__c", { Name: "Complete", OwnerId, ZAVAZ__Data__c: text });
  return news;
}

/**
 * Walks both trees by name. With { rules: { a: [1] } } and { rules: { a: [2] } } it descends into
 * rules and makes the list [1, 2]. Its undo removes just the 2. A name that isn't there yet is set
 * whole, and deleted by the undo.
 */
function add(present: Configuration, more: Configuration, undo: OfficeOfDay["undo"]): void {
  for (const [name, value] of Object.entries(more)) {
    const there = present[name];
    if (Array.isArray(there) && Array.isArray(value)) {
      there.push(...value);
      undo.push(() => {
        // Looked up only now, since other differences may have moved the items. Objects are found
        // by identity, so the very objects that were pushed must still be in the list.
        for (const each of value) there.splice(there.indexOf(each), 1);
      });
    } else if (typeof there === "object") add(there as Configuration, value as Configuration, undo);
    else {
      present[name] = value;
      undo.push(() => delete present[name]);
    }
  }
}

/** A helper for the snippets, which sets a field if it is empty. */
const HELP = `function fill(record, name, value) {
  var fields = record.targetRecordAsKeyValue;
  var field = fields.find(function (each) { return each.key === name; });
  if (!field) fields.push(field = { key: name });
  if (!field.value) field.value = field.value1 = value;
}`;

/** Code snippets that change an order and its first lines on the device before they are stored. */
const snippets: Record<string, string> = {
  "do nothing": "",
  "fill the order": `fill(order, "ZAVAZ__Travel_Unit__c", "Complete")`,
  "fill the lines": `lines.records.forEach(function (line) { fill(line, "ZAVAZ__Billing_Information__c", "Complete"); })`,
  "add a line": `if (lines && lines.records.length < 4) lines.records.push({ targetRecordAsKeyValue: [{ key: "ZAVAZ__Line_Type__c", value: "Parts" }] })`,
  "take a line away": `if (lines && lines.records.length > 3) lines.deleteRecID.push(lines.records.pop().targetRecordId)`,
  "are broken": "order.records[0].none()",
};

/** Web services, which run in the name of the person who has saved. */
const services: Record<string, (id: string, crm: Crm, office: OfficeOfDay) => void | Promise<void>> = {
  "does nothing": () => {},
  "is slow": async (id, crm, office) => {
    // Other work can reach the same record during this wait, so the write may land after a later
    // change.
    await wait(office.chance.next() * 200);
    write(id, crm, office);
  },
  "writes to the record": write,
  "writes to the lines": (id, crm, office) => {
    for (const line of crm.whereAny(LINE, ORDER, [id])) write(String(line["Id"]), crm, office);
  },
  "adds a line": (id, crm, { book }) => {
    // An order with five lines still gets a sixth, one with six gets none. This keeps repeated
    // saves from adding lines without end.
    if (objectOf(id)?.name !== ORDER || crm.whereAny(LINE, ORDER, [id]).length > 5) return;
    book.known.add(crm.insert(LINE, { [ORDER]: id, ZAVAZ__Line_Type__c: "Expenses" }).Id);
  },
  "takes a line away": (id, crm, { book }) => {
    const [line] = crm.whereAny(LINE, ORDER, [id]);
    if (!line) return;
    crm.remove(String(line["Id"]));
    book.deleted.add(String(line["Id"]));
  },
  "fails at times": (id, crm, office) => {
    // Refuses before writing, so a failed call leaves the record as it was.
    if (office.chance.happens(0.3)) throw new Refusal(500, "Try again later");
    write(id, crm, office);
  },
  "is broken": () => {
    throw new Refusal(500, "Attempt to de-reference a null object");
  },
};

/** Fields that technicians fill in, too. */
const WRITTEN: Record<string, string> = {
  [ORDER]: "ZAVAZ__City__c",
  [LINE]: "ZAVAZ__Work_Description__c",
  Account: "Phone",
};

/**
 * Works only for ids of the objects in WRITTEN, as the lookups assume a match.
 */
function write(id: string, crm: Crm, { book, chance }: OfficeOfDay): void {
  const field = WRITTEN[objectOf(id)!.name]!;
  crm.update(id, { [field]: `Checked ${Math.floor(chance.next() * 1000)}` });
  // The service has overwritten what a technician may have typed here, so the book must not expect
  // that text any more.
  book.typed.forget(id, [field]);
}
