import { KLOR } from "#lib/utils";
import { sql, sqlName } from "#lib/utils/sql";
import type { ObjectDescribe } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import type { ValueMapEntry } from "../api.ts";
import { hasMore } from "../download/get-download-criteria.ts";
import { takeCallbacks } from "../sync-step/callbacks.ts";
import { runSql } from "../sync-step/device-requests.ts";
import type { ObjectRequest } from "../sync-step/record-downloads.ts";
import { askServer } from "../sync-step/server-requests.ts";
import { partsOf, type ServiceData, serviceDataToObject } from "../sync-step/service-data.ts";
import { noteServerTime } from "../sync-step/sync-times.ts";
import { copyOf, hasCopy, isTableInDatabase } from "../sync-step/tables.ts";
import { SyncStep } from "../sync-step.ts";

/** The server selects in three passes: the coverage of work orders, the terms of contracts, and price lists. */
export interface PriceQuestion {
  lastIndex: 0 | 1 | 2;
  lastSyncTime?: string;
  activityTypes?: string[];
  pricebooks?: Pricebook[];
}

export interface Pricebook {
  Id: string;
  CurrencyIsoCode?: string;
}

/** What the next request has to repeat so that the server continues a long reply. */
interface FollowUp {
  values: string[];
  partial?: ValueMapEntry;
}

/** Members of a reply that don't name objects. */
const OTHERS = ["CALL_BACK", "LAST_INDEX", "PARTIAL_EXECUTED_OBJECT"];

/** Downloads the records from which prices are worked out when there is no connection. */
export class SyncGetPriceData extends SyncStep {
  protected override readonly __description: readonly [string, string] = ["IPAD012_TAG046", "Downloading records"];

  /** The table of object describes. By default this is the temporary one, which a first sync fills. */
  _objectDescribeTable?: string;

  protected override async perform(): Promise<void> {
    await Promise.all([
      this._syncGetPriceCalcData({ lastIndex: 0 }),
      this._syncGetPriceCalcData({ lastIndex: 1 }),
      this._getWorkDetailActivityTypeValues().then((activityTypes) =>
        this._syncGetPriceCalcData({ lastIndex: 2, activityTypes }),
      ),
    ]);
  }

  async _syncGetPriceCalcData(question: PriceQuestion): Promise<void> {
    const action = question.lastSyncTime ? "update.incremental" : "insert";
    const ask = async (asked: PriceQuestion, followUp?: FollowUp): Promise<void> => {
      const reply = await askServer(this, {
        methodName: "DataSyncRequest",
        data: {
          eventType: "SYNC",
          eventName: "PRICE_CALC_DATA",
          valueMap: entriesFor(asked, followUp),
          ...(followUp ? { values: followUp.values } : {}),
        },
      });
      const parts = Object.values(serviceDataToObject(reply)).flatMap(partsOf);
      const callBackValues = reply?.valueMap?.[0]?.values ?? [];
      await Promise.all([
        this._commonSyncObjectRecords(parts.flatMap(listedRecords), action),
        ...followUpsOf(parts, callBackValues, followUp?.values).map((next) =>
          ask({ lastIndex: question.lastIndex }, next),
        ),
      ]);
    };
    await ask(question);
    noteServerTime(this, this._getState("LAST_SYNC_TIME"), "PRICE");
  }

  /** The kinds of work that have a price. */
  async _getWorkDetailActivityTypeValues(): Promise<string[]> {
    const isNew = hasCopy(this, "SFObjectDescribe");
    const table = this._objectDescribeTable ?? (isNew && copyOf("SFObjectDescribe"));
    if (!table) return [];
    const lines = KLOR.getCustomObjectName("Service_Order_Line");
    const [row] = await runSql<{ object_describe: string }>(
      this,
      sql`SELECT object_describe FROM ${sqlName(table)} WHERE object_name = ${lines}`,
    );
    const describe = KLOR.toObject<ObjectDescribe | undefined>(row?.object_describe || undefined);
    const field = describe?.fields?.find(({ name }) => name === KLOR.getCustomFieldName("Activity_Type"));
    const entries = (field as { picklistValues?: { value: string }[] } | undefined)?.picklistValues ?? [];
    return entries.map(({ value }) => value);
  }

  async _getPricebooksWithCurrencyCodes(): Promise<Pricebook[]> {
    if (!isTableInDatabase("Pricebook2")) return []; // the technician may not see them
    return runSql<Pricebook>(this, sql`SELECT * FROM Pricebook2`);
  }
}

function entriesFor(question: PriceQuestion, followUp?: FollowUp): ValueMapEntry[] {
  const { lastIndex, lastSyncTime, activityTypes, pricebooks } = question;
  const entries: ValueMapEntry[] = [
    { key: "KLOR_TIME_LOG", valueMap: [{ key: "KLOR_LOG_CONTEXT", value: "GET_PRICE" }] },
  ];
  if (lastSyncTime) entries.push({ key: "LAST_SYNC_TIME", value: lastSyncTime });
  entries.push({ key: "LAST_INDEX", value: lastIndex });
  if (lastIndex === 2 && activityTypes) entries.push({ key: "LABOR", values: activityTypes });
  if (lastIndex === 2 && pricebooks) {
    const valueMap = pricebooks.map(({ Id, CurrencyIsoCode }) => ({
      key: "PRICEBOOK_ID",
      value: Id,
      values: [CurrencyIsoCode ?? null] as string[],
    }));
    entries.push({ key: "CurrencyISO", valueMap });
  }
  return followUp?.partial ? [...entries, followUp.partial] : entries;
}

/**
 * The ids in a part of a reply. They come as one text, or as texts of records, and in several lists if an object occurs
 * repeatedly.
 */
function listedRecords(part: ServiceData): ObjectRequest[] {
  return Object.entries(part)
    .filter(([name]) => !OTHERS.includes(name))
    .map(([value, listed]) => {
      const ids = typeof listed === "string" ? KLOR.toObject<string[]>(listed) : [listed ?? []].flat(2).map(idOf);
      return { value, values: Array.isArray(ids) ? ids.filter(Boolean) : [] };
    })
    .filter(({ values }) => values.length > 0);
}

/**
 * Returns the requests for the rest of a long reply. They name the work orders of all earlier replies, which the server then
 * leaves out. If they named only the latest ones, it would begin again with the first ones, and never end.
 */
function followUpsOf(parts: ServiceData[], callBackValues: string[], earlier: string[] = []): FollowUp[] {
  return parts.filter(hasMore).flatMap((part) => {
    const requests = listedRecords(part);
    const idsIn = (list: ObjectRequest[]) => [...new Set(list.flatMap(({ values }) => values))];
    const orders = requests.filter(({ value }) => value.includes("__Service_Order__c"));
    const value = part["PARTIAL_EXECUTED_OBJECT"];
    const latest = idsIn(requests).sort().slice(-1);
    const told = [...new Set([...earlier, ...idsIn(value ? requests : orders)])];
    return [
      ...(part["LAST_INDEX"] === "0" && told.length > earlier.length ? [{ values: told }] : []),
      ...(value
        ? [{ values: callBackValues, partial: { key: "PARTIAL_EXECUTED_OBJECT", value, values: latest } }]
        : []),
    ];
  });
}

function idOf(record: unknown): string {
  return KLOR.toObject<{ Id?: string } | undefined>(record)?.Id ?? "";
}

takeCallbacks(SyncGetPriceData, ["_getWorkDetailActivityTypeValues", "_getPricebooksWithCurrencyCodes"]);

KLOR.Package("com.tarvonel.client.sync.api").Class("SyncGetPriceData", SyncGetPriceData);
