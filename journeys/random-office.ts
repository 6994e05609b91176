/*
 * Turns a standard org into a random office by applying some of a table of named differences. A
 * difference changes settings, rights or field descriptions, or adds code that the org runs on
 * each saving. Some apply at once, while others are returned as functions that the caller may run
 * during the day. Differences that alter what technicians typed, or add and remove records, also
 * tell the day book, so that the evening's comparison expects the result. Changes to data that
 * outlives the org are reverted through the office's `undo` list.
 */
import type { Surroundings } from "#modules/com.tarvonel.client.dpxdelivery/src/testing/random-work";
import { textOf } from "#modules/com.tarvonel.client.dpxdelivery/src/testing/stored-records";
import type { Chance } from "#modules/com.tarvonel.client.sync/src/testing/chance";
import type { DayBook } from "#modules/com.tarvonel.client.sync/src/testing/day-book";
import { fullId } from "#org/crm/ids";
import { findObject } from "#org/crm/objects";
import type { Saving } from "#org/crm/own-code";
import type { Value } from "#org/crm/values";
import { readData } from "#org/data-files";
import { Refusal } from "#org/refusal";
import { allDialects } from "#org/switches/dialects";

const ORDER = "ZAVAZ__Service_Order__c";
const LINE = "ZAVAZ__Service_Order_Line__c";
/**
 * Becomes the owner of finished orders in an office that takes them back.
 */
const DISPATCHER = fullId("005#2");
const MACHINE = "ZAVAZ__Installed_Product__c";

/**
 * Lists of object names by kind of right. They are changed in place and outlast a day's org, so
 * whoever adds to them must also register an undo.
 */
const { Technician: rights } = readData<{ Technician: Record<"private" | "given" | "final", string[]> }>("rights");

/** The office of a random day. */
export interface OfficeOfDay extends Surroundings {
  chance: Chance;
  /** Undoes changes in the evening that would affect the orgs of other days. */
  undo: (() => void)[];
}

/** Ways in which other offices differ from the demonstration's. */
const differences: Record<string, (office: OfficeOfDay) => void> = {
  "whole records go up": set("IPAD018_SET016", "false"),
  "what is saved goes up at once": set("IPAD018_SET019", "true"),
  "prices come after each save, too": set("IPAD018_SET022", "true"),
  "no prices come": set("IPAD018_SET009", "false"),
  "appointments are service events": set("GLOB001_GBL025", "Tarvonel Event"),
  "the calendar holds a week": set("Synchronization To Get Events", "7"),
  "answers come in small pages": ({ org }) => {
    org.switches.pageSize = 200; // no org has smaller pages
  },
  "answers have another form": ({ org, chance }) => {
    // Each dialect is taken or left on its own, so an office may have several at once, or none.
    org.switches.dialects = allDialects.filter(() => chance.happens(0.5));
  },

  "cities are written in capitals": writes(ORDER, "ZAVAZ__City__c", (city) => String(city).toUpperCase()),
  "lines are described in one line": writes(LINE, "ZAVAZ__Work_Description__c", (text) =>
    String(text).replaceAll("\n", " "),
  ),
  "machines are numbered with a sign": writes(MACHINE, "Name", (name) =>
    String(name)
      .replace(/^(№ )?/, "№ ")
      .slice(0, 80),
  ),
  "prices are whole amounts": writes(LINE, "ZAVAZ__Actual_Price2__c", (price) => Math.round(Number(price))),
  "visits begin on the hour": writes("Event", "StartDateTime", (time) => String(time).replace(/:\d\d:/, ":00:")),
  "an order counts its lines": runs(({ object, record, crm }) => {
    // A line without an order has nothing to count.
    const id = record[ORDER];
    if (object !== LINE || !id) return;
    return () => {
      // Counted only once the line is saved, so that the new line is included. The order is looked
      // up first, as it may be gone by then.
      const ZAVAZ__Estimated_Total__c = crm.whereAny(LINE, ORDER, [id]).length;
      if (crm.find(id)) crm.forPrograms.update(String(id), { ZAVAZ__Estimated_Total__c });
    };
  }),
  "lines are billed when their order is no longer open": ({ org, book }) => {
    org.ownCode.push(({ object, record, before, crm }) => {
      // Applies only to the change that leaves "Open": a new order has no earlier state, and later
      // changes find the order no longer open.
      if (object !== ORDER || !before || !isOpen(before) || isOpen(record)) return;
      return () => {
        for (const { Id } of crm.whereAny(LINE, ORDER, [record.Id])) {
          crm.forPrograms.update(Id, { ZAVAZ__Billing_Information__c: "Billed" });
          // The office has overwritten this field, so whatever a technician typed there can't be
          // expected any more.
          book.typed.forget(Id, ["ZAVAZ__Billing_Information__c"]);
        }
      };
    });
  },
  "a new order gets a line for the journey": ({ org, book }) => {
    org.ownCode.push(({ object, record, before, crm }) => {
      // An earlier state means that the order is merely changed, and it already got its line when
      // it was new.
      if (object !== ORDER || before) return;
      return () => {
        const line = crm.forPrograms.insert(LINE, { [ORDER]: record.Id, ZAVAZ__Line_Type__c: "Travel" });
        // The book has to know the line, since no technician made it.
        book.known.add(line.Id);
      };
    });
  },
  "a second line for the same part is left out": ({ org, book }) => {
    org.ownCode.push(({ object, record, before, crm }) => {
      if (object !== LINE || before || !record["ZAVAZ__Product__c"]) return;
      // Looks only at lines of the same order; a line without a product was let through above.
      const others = crm.whereAny(LINE, ORDER, [record[ORDER]!]);
      if (!others.some((other) => other["ZAVAZ__Product__c"] === record["ZAVAZ__Product__c"])) return;
      // The line is marked as deleted instead of being refused, so the device that sent it gets no
      // error.
      Object.assign(record, { IsDeleted: true, ChangedBy: "the office's own code" });
      // only when it is saved: another rule may still refuse it, and then the next record gets its id
      return () => void book.deleted.add(record.Id);
    });
  },

  "finished orders go back to the office": ({ org, book, undo }) => {
    rights.private.push(ORDER);
    // Removes just the one entry that was added, and leaves the rest of the list.
    undo.push(() => rights.private.splice(rights.private.indexOf(ORDER), 1));
    org.ownCode.push(({ object, record }) => {
      if (object !== ORDER || !["Closed", "Canceled"].includes(String(record["ZAVAZ__Order_Status__c"]))) return;
      // Set before the order is saved, so the new owner is stored with it. The book hears of it
      // only afterwards, when the order has really gone out of the technicians' sight.
      record["OwnerId"] = DISPATCHER;
      return () => void book.outOfSight.add(record.Id);
    });
  },

  "an order takes no more lines once it is under way": refuses("Only open orders take lines", (saving) => {
    // Other objects, and lines whose order isn't found, give a falsy result and are not refused.
    const order = saving.object === LINE && saving.crm.find(saving.record[ORDER]);
    return order && !isOpen(order);
  }),
  "orders are locked once they are under way": refuses(
    "The order isn't open any more",
    ({ object, before }) => object === ORDER && before && !isOpen(before),
  ),
  "nobody takes more than 50 of a part": refuses(
    "Ask the office if you need more than 50",
    ({ object, record }) =>
      object === LINE && !record["IsDeleted"] && Number(record["ZAVAZ__Actual_Quantity2__c"]) > 50,
  ),
  "no order comes without a description": refuses(
    "What is the matter?",
    ({ object, record, before }) => object === ORDER && !before && !record["ZAVAZ__Problem_Description__c"],
  ),
  "no order is closed without a photo": refuses(
    "Where is the photo?",
    ({ object, record, crm }) =>
      object === ORDER &&
      record["ZAVAZ__Order_Status__c"] === "Closed" &&
      crm.whereAny("Attachment", "ParentId", [record.Id]).length === 0,
  ),
  "nobody works at weekends": refuses(
    "Nobody works at weekends",
    ({ object, record }) =>
      object === "Event" && !record["IsDeleted"] && [0, 6].includes(new Date(String(record["StartDateTime"])).getDay()),
  ),

  "new machines have a name": refuses(
    "What is it called?",
    ({ object, record, before }) => object === MACHINE && !before && /New$/.test(String(record["Name"])),
  ),
  "machines keep their names": refuses(
    "That is what it is called",
    ({ object, record, before }) => object === MACHINE && before && before["Name"] !== record["Name"],
  ),

  "technicians don't say how urgent an order is": closes(ORDER, "ZAVAZ__Priority__c"),
  "lines are billed as the office says": closes(LINE, "ZAVAZ__Billing_Information__c"),
  "addresses of customers are the office's": closes("Account", "BillingStreet"),

  "lines stay as they were sent": restricts("final", LINE),
  "customers and their people stay as they were sent": restricts("final", "Account", "Contact"),
  "machines stay as they were sent": restricts("final", MACHINE),
  "only the office adds lines": restricts("given", LINE),
  "only the office makes orders": restricts("given", ORDER),
  "only the office adds machines": restricts("given", MACHINE),
};

/** Turns the org into that of an ordinary office. Returns changes that the office may make while technicians are out. */
export function openRandomOffice(office: OfficeOfDay): (() => void)[] {
  // Each difference has a chance of 0.2 to be chosen, and a chosen one of 0.3 to come later: about
  // 14 of 100 apply from the start and 6 wait. The returned functions still need the office of the
  // day, as they change the same org and add to the same `undo` list.
  const { book, chance, org } = office;
  const chosen = Object.keys(differences).filter(() => chance.happens(0.2));
  const later = chosen.filter(() => chance.happens(0.3));
  const present = chosen.filter((difference) => !later.includes(difference));
  book.diary.push(`An office where ${present.join(", ") || "everything is as usual"}`);
  for (const difference of present) differences[difference]!(office);
  // Added behind the code of the present differences, so that it notes the values as they have
  // left them.
  org.ownCode.push((saving) => note(saving, book));
  return later.map((difference) => () => {
    book.diary.push(`From now on ${difference}`);
    differences[difference]!(office);
  });
}

/** Notes every change at the org, to help with finding a fault. */
function note({ object, record, before = { Id: record.Id }, crm }: Saving, { diary }: DayBook): undefined {
  // Saved job logs would only swell the diary.
  if (object === "ZAVAZ__KLOR_Job_Logs__c") return;
  // Leaves out fields that can't be updated, except for the mark of deletion. A new record is
  // compared with nothing but its id, so all its filled fields show up as changed.
  const known = findObject(object)!.fields.filter(({ updateable, name }) => updateable || name === "IsDeleted");
  const changed = known.filter(({ name }) => textOf(record[name]) !== textOf(before[name]));
  const values = Object.fromEntries(changed.map(({ name }) => [name, record[name]]));
  diary.push(`${new Date().toISOString().slice(14, 23)} org: ${record.Id} ${JSON.stringify(values)} by ${crm.author}`);
}

/**
 * The settings belong to the day's own org, so nothing has to be undone.
 */
function set(setting: string, value: string) {
  return ({ org }: OfficeOfDay): void => {
    org.switches.settings[setting] = value;
  };
}

/**
 * The code runs before the record is saved, and may change it or throw to refuse it. A function
 * that it returns runs once the record is saved.
 */
function runs(code: (saving: Saving) => undefined | (() => void)) {
  return ({ org }: OfficeOfDay): void => void org.ownCode.push(code);
}

/** Refuses some changes by technicians, but not by the office. */
function refuses(reason: string, isWrong: (saving: Saving) => unknown) {
  // The user's title decides, so the same change passes when the office makes it. Throwing here
  // happens before anything is stored.
  return runs((saving) => {
    if (saving.crm.user["Title"] === "Technician" && isWrong(saving)) throw new Refusal(400, reason);
  });
}

/** Has the org's own code change the way in which a value is written. */
function writes(object: string, field: string, adapt: (value: Value) => Value) {
  // Empty values are left alone. The rest are adapted both in the record and in the book, so 12.6
  // typed as a price is expected as 13. Since this runs at every save, `adapt` must leave its own
  // result unchanged: "Pump" becomes "№ Pump", and stays so the next time.
  return ({ org, book }: OfficeOfDay): void => {
    org.ownCode.push((saving) => {
      const value = saving.record[field];
      if (saving.object !== object || !value) return;
      saving.record[field] = adapt(value);
      book.typed.adapt(saving.record.Id, field, textOf(value), textOf(adapt(value)));
    });
  };
}

/** Lets only the office's own programs write the field. */
function closes(object: string, name: string) {
  return ({ undo }: OfficeOfDay): void => {
    const field = findObject(object)!.field(name)!;
    // Copied before the change, so that the undo restores the field's earlier rights, whatever
    // they were.
    const { createable, updateable } = field;
    Object.assign(field, { createable: false, updateable: false });
    undo.push(() => Object.assign(field, { createable, updateable }));
  };
}

/** Lets technicians only create these records, or only change those that they were given. */
function restricts(kind: keyof typeof rights, ...objects: string[]) {
  // The undo empties the whole list, so several restrictions of one kind can be undone in any
  // order. This relies on the list being empty when the day begins.
  return ({ undo }: OfficeOfDay): void => {
    rights[kind].push(...objects);
    undo.push(() => void rights[kind].splice(0));
  };
}

/**
 * Only this exact status counts; an order without a status is not open.
 */
function isOpen(order: Saving["record"]): boolean {
  return order["ZAVAZ__Order_Status__c"] === "Open";
}
