import { textOf } from "#modules/com.tarvonel.client.dpxdelivery/src/testing/stored-records";
import type { Chance } from "#modules/com.tarvonel.client.sync/src/testing/chance";
import type { DayBook } from "#modules/com.tarvonel.client.sync/src/testing/day-book";
import { findObject } from "#org/crm/objects";
import type { Saving } from "#org/crm/own-code";
import type { Org } from "#org/org";
import { Refusal } from "#org/refusal";

const ORDER = "ZAVAZ__Service_Order__c";
const LINE = "ZAVAZ__Service_Order_Line__c";

interface Office {
  org: Org;
  book: DayBook;
  chance: Chance;
  /** What other orgs would feel is undone in the evening. */
  undo: (() => void)[];
}

/** What offices do otherwise than the demonstration's. */
const differences: Record<string, (office: Office) => void> = {
  "whole records go up": set("IPAD018_SET016", "false"),
  "what is saved goes up at once": set("IPAD018_SET019", "true"),
  "prices come after each save, too": set("IPAD018_SET022", "true"),
  "no prices come": set("IPAD018_SET009", "false"),
  "appointments are service events": set("GLOB001_GBL025", "Tarvonel Event"),
  "the calendar holds a week": set("Synchronization To Get Events", "7"),
  "answers come in small pages": ({ org, chance }) => {
    org.switches.pageSize = chance.one([5, 20, 100]);
  },

  "cities are written in capitals": writes(ORDER, "ZAVAZ__City__c", (city) => city.toUpperCase()),
  "descriptions of lines are trimmed": writes(LINE, "ZAVAZ__Work_Description__c", (text) => text.slice(0, 12).trim()),
  "machines are numbered with a sign": writes("ZAVAZ__Installed_Product__c", "Name", (name) =>
    name.startsWith("№ ") ? name : `№ ${name}`.slice(0, 80),
  ),
  "an order counts its lines": runs(({ object, record, crm }) => {
    const id = record[ORDER];
    if (object !== LINE || !id) return;
    return () => {
      const ZAVAZ__Estimated_Total__c = crm.whereAny(LINE, ORDER, [id]).length;
      if (crm.find(id)) crm.update(String(id), { ZAVAZ__Estimated_Total__c });
    };
  }),
  "a new order gets a line for the journey": ({ org, book }) => {
    org.ownCode.push(({ object, record, before, crm }) => {
      if (object !== ORDER || before) return;
      return () => {
        const line = crm.insert(LINE, { [ORDER]: record.Id, ZAVAZ__Line_Type__c: "Travel" });
        book.known.add(line.Id);
      };
    });
  },
  "a second line for the same part is left out": ({ org, book }) => {
    org.ownCode.push(({ object, record, before, crm }) => {
      if (object !== LINE || before || !record["ZAVAZ__Product__c"]) return;
      const others = crm.whereAny(LINE, ORDER, [record[ORDER]!]);
      if (!others.some((other) => other["ZAVAZ__Product__c"] === record["ZAVAZ__Product__c"])) return;
      Object.assign(record, { IsDeleted: true, ChangedBy: "the office's own code" });
      book.deleted.add(record.Id);
    });
  },

  "a completed order takes no more lines": runs(({ object, record, crm }) => {
    const order = object === LINE && isTechnician(crm) && crm.find(record[ORDER]);
    if (order && isCompleted(order)) throw new Refusal(400, "The order is completed and takes no more lines");
  }),
  "completed orders are locked": runs(({ object, before, crm }) => {
    if (object !== ORDER || !isTechnician(crm) || !before || !isCompleted(before)) return;
    throw new Refusal(400, "The order is completed");
  }),
  "nobody needs more than 50 of a part": runs(({ object, record }) => {
    if (object !== LINE || Number(record["ZAVAZ__Actual_Quantity2__c"]) <= 50) return;
    throw new Refusal(400, "Ask the office if you need more than 50 of a part");
  }),

  "technicians don't say how urgent an order is": closes(ORDER, "ZAVAZ__Priority__c"),
  "lines are billed as the office says": closes(LINE, "ZAVAZ__Billing_Information__c"),
  "addresses of customers are the office's": closes("Account", "BillingStreet"),
};

/** Makes an ordinary office of the org. */
export function openRandomOffice(office: Office): void {
  const chosen = Object.keys(differences).filter(() => office.chance.happens(0.2));
  office.book.diary.push(`An office where ${chosen.join(", ") || "everything is as usual"}`);
  for (const difference of chosen) differences[difference]!(office);
}

function set(setting: string, value: string) {
  return ({ org }: Office): void => {
    org.switches.settings[setting] = value;
  };
}

function runs(code: (saving: Saving) => undefined | (() => void)) {
  return ({ org }: Office): void => void org.ownCode.push(code);
}

/** The org's own code has the last word on how a text is written. */
function writes(object: string, field: string, adapt: (text: string) => string) {
  return ({ org, book }: Office): void => {
    org.ownCode.push((saving) => {
      const text = textOf(saving.record[field]);
      if (saving.object !== object || !text) return;
      saving.record[field] = adapt(text);
      book.typed.adapt(saving.record.Id, field, text, adapt(text));
    });
  };
}

/** Nobody but the office's own programs writes the field. */
function closes(object: string, name: string) {
  return ({ undo }: Office): void => {
    const field = findObject(object)!.field(name)!;
    const { createable, updateable } = field;
    Object.assign(field, { createable: false, updateable: false });
    undo.push(() => Object.assign(field, { createable, updateable }));
  };
}

function isTechnician({ user }: Saving["crm"]): boolean {
  return user["Title"] === "Technician";
}

function isCompleted(order: Saving["record"]): boolean {
  return order["ZAVAZ__Order_Status__c"] === "Closed";
}
