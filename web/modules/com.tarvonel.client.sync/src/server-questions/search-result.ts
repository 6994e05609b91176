import { KLOR } from "#lib/utils";
import { sql, sqlName } from "#lib/utils/sql";
import type {
  SearchDetail,
  SearchField,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxsearchdeliveryoperations/requests";
import { fieldKey } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxsearchutils/field-key";
import { MetaData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { BOTH_LOGS } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/logged-rows";
import type { ServerReply, ValueMapEntry } from "../api.ts";
import { RequestBase } from "../utils/request-base.ts";
import { askDevice, askServer } from "../utils/requests.ts";

export interface OnlineSearch {
  ProcessId?: string;
  ObjectId?: string;
  Operator?: string;
  KeyWord?: string;
  RecordLimit?: number | string;
  searchDetail: SearchDetail;
}

export interface FoundField {
  key: string;
  value: unknown;
  /** The id of the record that the value names. */
  value1?: string;
  type?: string;
}

export interface FoundRecord {
  Id: string;
  valueMap: FoundField[];
}

export interface OnlineResult {
  /** Only records that the device lacks. */
  MapStringMap: FoundRecord[];
  stringMap: { key: "SEARCH_OBJECT_ID"; value: string }[];
  /** Also counts the records that the device has. */
  totalCount: number;
}

/** Searches on the server. The answer has the form of a search on the device, so that a screen can join the two. */
export class SearchResult extends RequestBase<OnlineResult> {
  trigger(search: OnlineSearch) {
    const { ProcessId, ObjectId, Operator, KeyWord, RecordLimit, searchDetail } = search;
    const asked = { SearchProcessId: ProcessId, ObjectId, SEARCH_OPERATOR: Operator, KeyWord, RecordLimit };
    return this.answerWith(async () => {
      const reply = await askServer<ServerReply>({
        methodName: "DataSyncRequest",
        data: {
          eventName: "DPX_SEARCH",
          eventType: "SEARCH_RESULTS",
          value: this.getClientId(),
          valueMap: Object.entries(asked).map(([key, value]) => ({ key, value })),
        },
      });
      const found = (reply?.valueMap ?? []).map((record) => readRecord(record, searchDetail));
      const { targetObjectName, detailObjectId } = searchDetail;
      if (found.length === 0 || !targetObjectName) return undefined;
      return {
        MapStringMap: await withoutKnown(found, targetObjectName),
        stringMap: [{ key: "SEARCH_OBJECT_ID", value: detailObjectId }],
        totalCount: found.length,
      };
    });
  }
}

/** Reads the server's answer about one record, and names its fields as the screens do. */
export function readRecord({ value, valueMap }: ValueMapEntry, { fields }: SearchDetail): FoundRecord {
  const values = new Map<string, FoundField>();
  let ownId: string | undefined;
  const entries = valueMap ?? [];
  // if the answer contains all fields in order, a field's position tells to which of two lookups to the same object it belongs
  const isWhole = entries.length === fields.length && fields.every((field, at) => field.fieldName === entries[at]!.key);
  for (const [at, entry] of entries.entries()) {
    const key = entry.key ?? "";
    const reference = referenceOf(entry);
    if (!reference && !entry.value) continue; // an empty lookup looks like a field of the record itself
    const isOwn = reference === value;
    if (key === "Name" && isOwn) ownId = reference;
    const table = reference && !isOwn && MetaData.getTableForId(reference);
    const lookedUp = fields.filter((field) => table && nameInReply(field) === `${table}_${key}`).map(fieldKey);
    // otherwise lookups to the same object take turns, since the answer doesn't name them
    const next = lookedUp.find((name) => !values.has(name)) ?? lookedUp[0] ?? key;
    const result = isWhole ? fieldKey(fields[at]!) : next;
    if (!values.has(result)) values.set(result, { key: result, value: entry.value, value1: reference });
  }
  const shown = fields.flatMap((field) => {
    const found = values.get(fieldKey(field));
    if (!found) return [];
    // the answer gives the id of the record in between, not of the one that this name belongs to
    const leadsOn = field.displayType === "REFERENCE" && field.parentReferenceName;
    return [{ ...found, value1: leadsOn ? "" : found.value1, type: field.displayType }];
  });
  return {
    Id: ownId ?? String(value),
    valueMap: [...(ownId ? [{ key: "Id", value: ownId }] : []), ...shown, { key: "online", value: true }],
  };
}

function referenceOf({ valueMap }: ValueMapEntry): string {
  const reference = valueMap?.[0]?.value;
  return reference && reference !== "NotApplicable" ? String(reference) : "";
}

function nameInReply({ parentReferenceName, parentName, fieldName }: SearchField): string {
  return parentReferenceName ? `${parentName}_${fieldName}` : fieldName;
}

/**
 * Leaves out records that the device has, and those that the technician has deleted: the server has these until the next sync.
 */
async function withoutKnown(found: FoundRecord[], table: string): Promise<FoundRecord[]> {
  const ids = found.map(({ Id }) => Id);
  const query = sql`SELECT Id FROM ${sqlName(table)} WHERE Id IN (${ids})
    UNION SELECT Id FROM ${BOTH_LOGS} WHERE operation = 'delete'`;
  const rows = await askDevice<{ Id: string }[]>({ query });
  const known = new Set(rows.map(({ Id }) => Id));
  return found.filter(({ Id }) => !known.has(Id));
}

KLOR.Package("com.tarvonel.client.sync.syncserviceplugin").Class("SearchResult", SearchResult);
