import { isLocalId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import { SOMETHING, type Wanted } from "./page-in-hand.ts";
import { type StoredRecords, textOf } from "./stored-records.ts";

/** Fields that rules, formulas, snippets and processes may change in addition to the technician's changes. */
const FOLLOWING = [
  "ZAVAZ__Estimated_Line_Total__c",
  "ZAVAZ__Estimated_Total__c",
  "ZAVAZ__Visit_Note__c",
  "ZAVAZ__Visit_Count__c",
  "ZAVAZ__Safety_Check_Done__c",
  "ZAVAZ__ChecklistJSON__c",
  "ZAVAZ__ChecklistMetaJSON__c",
  "ZAVAZ__Status__c",
  "ZAVAZ__Completed_By__c",
  "ZAVAZ__Completed_On__c",
  ...["ActivityDateTime", "ActivityDate", "DurationInMinutes", "IsAllDayEvent"].flatMap((time) => [
    time,
    `ZAVAZ__${time}__c`,
  ]),
];

/**
 * The technician's changes that aren't on the device. An appointment far from today leaves the device once the org has it, and
 * a save without changes doesn't bring it back.
 */
export function lostOf({ kept, removed }: Wanted, after: StoredRecords, isNew: (id: string) => boolean): string[] {
  const lost = [...kept].flatMap(([id, input]) => {
    const row = after.get(id);
    if (!row) return input.size > 0 || isNew(id) ? `${id} is not stored` : [];
    return [...input].flatMap(([field, value]) =>
      value === SOMETHING || after.isSame(row[field], value)
        ? []
        : `${id} ${field}: "${value}" was changed, "${row[field]}" is stored`,
    );
  });
  return [...lost, ...removed.filter((id) => after.has(id)).map((id) => `${id} is still stored`)];
}

/** The part of the wanted changes that the device holds. */
export function storedOf({ kept, removed }: Wanted, after: StoredRecords, isNew: (id: string) => boolean): Wanted {
  const isHeld = (record: [string, ReadonlyMap<string, unknown>]) =>
    lostOf({ kept: new Map([record]), removed: [] }, after, isNew).length === 0;
  return { kept: new Map([...kept].filter(isHeld)), removed: removed.filter((id) => !after.has(id)) };
}

/** Unwanted changes by a save, and changes that aren't logged for the next upload. */
export function surplusOf({ kept, removed }: Wanted, before: StoredRecords, after: StoredRecords): string[] {
  const { changed, added, gone } = after.since(before);
  const touched = new Set([...added, ...gone, ...changed.map(([id]) => id)]);
  return [
    ...added.filter((id) => !kept.has(id)).map((id) => `${id} was added`),
    ...gone.filter((id) => !removed.includes(id)).map((id) => `${id} is gone`),
    ...changed.flatMap(([id, fields]) =>
      fields
        .filter(
          (field) => !kept.get(id)?.has(field) && !FOLLOWING.includes(field) && !isEndOfDays(field, before.get(id)!),
        )
        .map((field) => `${id} ${field}: "${before.get(id)![field]}" became "${after.get(id)![field]}"`),
    ),
    ...added.filter((id) => after.waiting.get(id)?.operation !== "insert").map((id) => `${id} is not logged as new`),
    ...gone
      .filter((id) => !isLocalId(id) && after.waiting.get(id)?.operation !== "delete")
      .map((id) => `${id} is not logged as deleted`),
    ...changed.flatMap(([id, fields]) => {
      const entry = after.waiting.get(id);
      const isLogged = (field: string) => textOf(entry?.values?.[field]) === textOf(after.get(id)![field]);
      const { former = {} } = before.waiting.get(id) ?? {};
      const isChangedBack = (field: string) =>
        field in former && textOf(former[field]) === textOf(after.get(id)![field]);
      return fields
        .filter((field) => (entry ? entry.values && field in entry.values && !isLogged(field) : !isChangedBack(field)))
        .map((field) => `${id} ${field} is not logged`);
    }),
    ...[...after.waiting.keys()]
      .filter((id) => !touched.has(id) && !before.waiting.has(id))
      .map((id) => `${id} is logged for nothing`),
  ];
}

/** If a whole-day event gets a time at one end, the other end is stored as the page shows it. */
function isEndOfDays(field: string, row: Record<string, unknown>): boolean {
  const isWholeDay = field.replace(/(Start|End)DateTime/, "IsAllDayEvent");
  return isWholeDay !== field && row[isWholeDay] === "true";
}
