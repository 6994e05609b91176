import { type Table, type TableName, tables } from "#modules/com.tarvonel.client.offline.sal.model/src/tables";
import { sections } from "#org/configuration/download";
import type { Crm } from "#org/crm/crm";
import { objectOf, objects } from "#org/crm/objects";
import type { CrmRecord } from "#org/crm/records";
import { isTemplateFile } from "#org/crm/templates";
import { wordsFor } from "#org/crm/words";
import { Refusal } from "#org/refusal";
import { leavesServer } from "#org/service/device-records";
import { type Entry, textOf } from "#org/service/envelope";
import { recordText } from "#org/service/record-text";
import type { Call, SyncEvent } from "#org/service/sync-event";

/** A row for a local table, or a record for the table of its object. */
interface Item {
  kind: "TABLES" | "RECORDS";
  table: string;
  text: string;
}

/**
 * The configuration, section by section. Each page tells where the next one starts, so an interrupted download can continue.
 */
export const dpxMetadata: SyncEvent = (call) => {
  const { request, state } = call;
  const section = sections[request.value ?? ""];
  if (!section) throw new Refusal(400, `The configuration has no section ${request.value}`);

  const start = Number(textOf(request.valueMap, "LAST_INDEX") ?? 0);
  const items = [...itemsOf(request.value!, call)];
  const end = start + state.switches.pageSize;
  const page = items.slice(start, end);
  // tables without rows are named too, so that devices delete what the org no longer has
  const named = start === 0 ? { TABLES: Object.keys(section.tables), RECORDS: section.objects } : {};
  return {
    valueMap: [
      listOf("TABLES", page, named.TABLES),
      listOf("RECORDS", page, named.RECORDS),
      ...(start === 0 && request.value === "CONFIGURATION" ? [{ key: "OBJECTS", values: deviceObjects() }] : []),
      { key: "CALL_BACK", value: String(end < items.length) },
      { key: "LAST_INDEX", value: String(end) },
    ],
  };
};

function* itemsOf(name: string, call: Call): Iterable<Item> {
  const { tables: fillers, objects: recordObjects } = sections[name]!;
  for (const [table, rowsOf] of Object.entries(fillers)) {
    for (const row of rowsOf(call)) yield { kind: "TABLES", table, text: rowText(table as TableName, row) };
  }
  for (const object of recordObjects) {
    for (const record of call.crm.all(object).filter(leavesServer)) {
      if (object === "Attachment" && !isTemplateFile(record)) continue; // other files aren't configuration
      yield { kind: "RECORDS", table: object, text: recordText(call.crm, inWordsOf(call.crm, record)) };
    }
  }
}

/** Translates the names of searches into the technician's language. */
function inWordsOf(crm: Crm, record: CrmRecord): CrmRecord {
  if (objectOf(record.Id)?.name !== "ZAVAZ__Tarvonel_Processes__c") return record;
  const inWords = wordsFor(crm);
  const titles = ["ZAVAZ__Name__c", "ZAVAZ__Description__c"].filter((field) => record[field]);
  return { ...record, ...Object.fromEntries(titles.map((field) => [field, inWords(String(record[field]))])) };
}

/** The row as JSON with every column as text, empty where the row has no value. */
function rowText(table: TableName, row: Record<string, unknown>): string {
  const columns = Object.entries((tables[table] as Table).columns).filter(([, { auto }]) => !auto);
  return JSON.stringify(Object.fromEntries(columns.map(([name]) => [name, String(row[name] ?? "")])));
}

function listOf(kind: Item["kind"], page: Item[], named: string[] = []): Entry {
  const lists = new Map(named.map((table): [string, string[]] => [table, []]));
  for (const item of page.filter((each) => each.kind === kind)) {
    const list = lists.get(item.table) ?? [];
    lists.set(item.table, [...list, item.text]);
  }
  return { key: kind, valueMap: Array.from(lists, ([key, values]) => ({ key, values })) };
}

/** The objects that devices make tables for. */
function deviceObjects(): string[] {
  return [...objects.values()].filter(({ isInternal }) => !isInternal).map(({ name }) => name);
}
