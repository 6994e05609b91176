/*
 * Turns the data files into records, with every relative date counted from one moment. An entry
 * first takes what its group shares, and in a series also its number; then its special words are
 * replaced, its values read and its defaults added. The records go straight into their tables and
 * not through `Crm`, so neither rights nor required fields are checked and the org's own code
 * doesn't run. A later entry with the same id replaces the earlier one.
 */
import { finishedChecklist } from "#org/configuration/finished-checklist";
import { computedFields } from "#org/crm/computed";
import { numberedName } from "#org/crm/crm";
import { fullId } from "#org/crm/ids";
import { type CrmObject, findObject, objects } from "#org/crm/objects";
import type { CrmRecord, Records } from "#org/crm/records";
import { RelativeDates } from "#org/crm/relative-dates";
import { readValue, type Value } from "#org/crm/values";
import { dataFilesIn, readContent, readData, readSnippet } from "#org/data-files";

/** The org's records, and the contents of files, by the id of their record. */
export interface Store {
  records: Records;
  contents: Map<string, Buffer>;
}

type Entry = Record<string, Value>;

/** The records of one object in demonstration/records; see the README there. */
interface Group {
  all?: Entry;
  records?: Entry[];
  series?: { numbers?: [number, number]; extra?: number; record: Record<string, Value | Value[]> }[];
}

/**
 * Extra records count from here, so the fixed numbers of a series have to stay below it, or
 * records with the same id would replace each other.
 */
const FIRST_EXTRA = 1001;
const OWNER = fullId("005#1");
const DATES = { CreatedDate: "D-10 09:00", LastModifiedDate: "D-1 12:00" };

/** Fills the org with the demonstration, with all dates counted from `now`. */
export function fillWithDemonstration({ records, contents }: Store, { scale = 1, now = Date.now() } = {}): void {
  const dates = new RelativeDates(now);
  const add = (object: CrmObject, entry: Entry): void => {
    records.of(object.name).put(createRecord(object, completed(entry, contents), dates));
  };
  for (const { name: SobjectType, recordTypes } of objects.values()) {
    // All objects share one Master type with the same id, so its records would only overwrite each
    // other.
    for (const { id: Id, name: Name } of recordTypes.filter(({ name }) => name !== "Master")) {
      add(findObject("RecordType")!, { Id, Name, SobjectType });
    }
  }
  for (const file of dataFilesIn("records")) {
    for (const [name, group] of Object.entries(readData<Record<string, Group | Entry[]>>(file))) {
      const object = findObject(name);
      if (!object) throw new Error(`${file}: there is no object ${name}`);
      // A bare list is short for a group that has only `records`.
      const { all = {}, records: single = [], series = [] } = Array.isArray(group) ? { records: group } : group;
      for (const record of single) add(object, { ...all, ...record });
      for (const { numbers, extra = 0, record } of series) {
        for (const [at, number] of runningNumbers(numbers, extra, scale).entries()) {
          add(object, { ...all, ...(fillIn(record, number, at) as Entry) });
        }
      }
    }
  }
}

/**
 * The fixed numbers, then the extra ones that a larger scale asks for: [1, 3] at scale 2 gives 1,
 * 2, 3, 1001, 1002, 1003. With `numbers`, `extra` is ignored; without them, scale 1 gives nothing.
 * A scale below 1 takes nothing away.
 */
function runningNumbers(numbers: [number, number] | undefined, extra: number, scale: number): number[] {
  const [first, last] = numbers ?? [1, 0];
  const perSize = numbers ? last - first + 1 : extra;
  return [
    ...Array.from({ length: last - first + 1 }, (_, at) => first + at),
    ...Array.from({ length: Math.round(perSize * (scale - 1)) }, (_, at) => FIRST_EXTRA + at),
  ];
}

/**
 * Makes one entry of a series. A list gives its values in turn, by the place in the series and not
 * by the number, so the extra records continue the turn where the fixed ones stop.
 */
function fillIn(template: Record<string, Value | Value[]>, number: number, at: number): Entry {
  return Object.fromEntries(
    Object.entries(template).map(([field, given]) => {
      const value = Array.isArray(given) ? given[at % given.length]! : given;
      if (typeof value !== "string" || !value.includes("<n")) return [field, value];
      // The count of n is the least width: for number 7, "<nnn+5>" becomes "012", and 1001 is
      // never cut.
      const text = value.replace(/<(n+)(?:\+(\d+))?>/g, (_, digits: string, more = "0") =>
        String(number + Number(more)).padStart(digits.length, "0"),
      );
      // Only a text that is a short id as a whole becomes a full one; "a0W#12" within a sentence
      // stays.
      return [field, /^\w{3}#\d+$/.test(text) ? fullId(text) : text];
    }),
  );
}

/** Replaces the special words of the data files, which stand for a whole content. */
function completed({ File, ActiveSection, Snippet, ...entry }: Entry, contents: Store["contents"]): Entry {
  // The special words must not reach `createRecord`, which throws on names that aren't fields.
  // Only the first word found here has an effect.
  if (File) {
    const content = readContent(String(File));
    contents.set(String(entry["Id"]), content);
    return { ...entry, BodyLength: content.length };
  }
  // Section 0 counts as given, so this can't be a plain truth check.
  if (ActiveSection !== undefined) {
    const page = finishedChecklist(String(entry["ZAVAZ__ChecklistProcessID__c"]), Number(ActiveSection));
    return { ...entry, ZAVAZ__ChecklistMetaJSON__c: page };
  }
  return Snippet ? { ...entry, ZAVAZ__Data__c: readSnippet(String(Snippet)) } : entry;
}

function createRecord(object: CrmObject, entry: Entry, dates: RelativeDates): CrmRecord {
  const record: Record<string, Value> & { Id: string } = { Id: "" };
  // What the entry says wins over the defaults, even null. Every object filled here needs the
  // fields of these defaults, or the next check throws.
  for (const [name, value] of Object.entries({ OwnerId: OWNER, ...DATES, ...entry })) {
    const field = object.field(name);
    if (!field) throw new Error(`${entry["Id"]}: ${object.name} has no field ${name}`);
    const isTime = field.type === "date" || field.type === "datetime";
    record[name] = isTime && value !== null ? dates.read(field, String(value)) : readValue(field, value);
  }
  const { Id, OwnerId = null, LastModifiedDate = null } = record;
  // The digits between the prefix and the check characters: "00U000000000001EAA" gives 1.
  const number = Number(Id.slice(3, 15));
  // The order matters: a name or creator in the entry replaces the one made here, and computed
  // values replace both. Without a pattern, an object labelled "Order" names its record 7 "Order
  // 7".
  return {
    [object.nameField]: numberedName(object.numbered ?? `${object.label} 0`, number),
    CreatedById: OwnerId,
    LastModifiedById: OwnerId,
    SystemModstamp: LastModifiedDate,
    ...record,
    ...computedFields(object.name, record),
  };
}
