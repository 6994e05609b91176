/** Asks the server for the describes of objects and their layouts, and stores them. */
import { KLOR } from "#lib/utils";
import { sql } from "#lib/utils/sql";
import type { ObjectDescribe } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { batchesOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/batches";
import { isMaster } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/master-record-type";
import type { ServerRequest } from "../api.ts";
import { SQLSchema } from "../sqlschema.ts";
import { inTurn, runSql } from "./device-requests.ts";
import { askServer, tryServer } from "./server-requests.ts";
import type { SyncStep } from "./sync-step.ts";
import { addMetadata, putMetadata } from "./tables.ts";

declare module "../api.ts" {
  interface RunState {
    /** The describes that this run has asked for, by object. */
    DESCRIBED?: Record<string, Promise<ObjectDescribe | null>>;
  }
}

/**
 * Marks the describe of an object that the technician may no longer see. It is kept because their unsent work still needs it.
 */
export const HIDDEN = "isHidden";

/** How many record types fit into one request for their layouts. */
const RECORD_TYPES = 3;
const WITHOUT_LAYOUTS = ["Tarvonel_Processes__c", "Tarvonel_Config_Data__c"];

/** Asks the server for an object's describe. Returns null if the technician may not see the object. */
export async function askForDescribe(step: SyncStep, objectName: string): Promise<ObjectDescribe | null> {
  const request: ServerRequest = {
    uri: `/services/data/v24.0/sobjects/${objectName}/describe`,
    method: "GET",
    methodName: "ObjectDescribe",
    data: { eventType: "SYNC", eventName: objectName },
  };
  const { answer } = await tryServer<ObjectDescribe>(step, request); // refused only if the object is hidden
  return answer ?? null;
}

/** The describe that the device holds, or null. */
export async function readDescribe(step: SyncStep, objectName: string): Promise<ObjectDescribe | null> {
  const [row] = await runSql<{ object_describe: string }>(
    step,
    sql`SELECT * FROM SFObjectDescribe WHERE object_name = ${objectName}`,
  );
  return KLOR.toObject<ObjectDescribe | undefined>(row?.object_describe || undefined) ?? null;
}

/**
 * Updates what the device knows about the object, once per run. Returns null if the object can't be described. The first
 * request is sent alone: where the org has retired the version that it asks for, the device finds another one for all.
 */
export function renewDescribe(step: SyncStep, objectName: string): Promise<ObjectDescribe | null> {
  const describes = step.__shared("DESCRIBED", {});
  const [first] = Object.values(describes);
  describes[objectName] ??= first
    ? first.catch(() => null).then(() => storeNewDescribe(step, objectName))
    : storeNewDescribe(step, objectName);
  return describes[objectName];
}

/** Stores the list values and the page of each record type. */
export async function describeLayoutsOf(step: SyncStep, { name, recordTypeInfos }: ObjectDescribe): Promise<void> {
  if (!hasLayouts(name)) return;
  const ids = (recordTypeInfos ?? [])
    .filter((recordType) => !isMaster(recordType))
    .map(({ recordTypeId }) => recordTypeId);
  await describeLayoutsInParts(step, name, ids);
}

export function hasLayouts(objectName: string): boolean {
  return !WITHOUT_LAYOUTS.some((name) => objectName === `${KLOR.OrgNamespace}__${name}`);
}

/** Sends one request at a time, even for several objects. */
export async function describeLayoutsInParts(
  step: SyncStep,
  objectName: string,
  recordTypeIds: string[],
): Promise<void> {
  const ask = (ids: string[]) =>
    new Promise<void>((resolve, reject) => {
      const describe = () => describeLayouts(step, objectName, ids).then(resolve, reject);
      inTurn(step, "describeLayouts", (done) => void describe().finally(done));
    });
  await Promise.all(batchesOf(recordTypeIds, RECORD_TYPES).map(ask));
}

/** Without record types, the server describes the layouts of all. */
export async function describeLayouts(step: SyncStep, objectName: string, recordTypeIds?: string[]): Promise<void> {
  const reply: unknown = await askServer(step, {
    protocol: "SOAP",
    methodName: "describeLayout",
    data: { eventType: "SYNC", eventName: objectName },
    soapData: { sObjectType: objectName, recordTypeIds },
  });
  await storeLayouts(step, objectName, reply);
}

export async function storeLayouts(step: SyncStep, objectName: string, reply: unknown): Promise<void> {
  const mappings = recordTypeMappingsIn(step, reply);
  if (!mappings) return;
  const object_layout_describe = JSON.stringify({ recordTypeMappings: mappings });
  await addMetadata(step, "SFObjectLayoutDescribe", [{ object_name: objectName, object_layout_describe }]);
}

async function storeNewDescribe(step: SyncStep, objectName: string): Promise<ObjectDescribe | null> {
  const describe = await askForDescribe(step, objectName);
  if (!describe) return null;
  SQLSchema.addSObjectSchema(describe);
  const row = {
    object_name: describe.name,
    object_describe: JSON.stringify(describe),
    key_prefix: describe["keyPrefix"],
    label: describe.label,
  };
  await putMetadata(step, "SFObjectDescribe", row, { object_name: describe.name });
  void step.__track(describeLayoutsOf(step, describe)).fail((error: unknown) => {
    step.__logger.error(error);
    step._fail();
  });
  return describe;
}

function recordTypeMappingsIn(step: SyncStep, reply: unknown): unknown[] | undefined {
  if (typeof reply !== "string") return undefined;
  try {
    const { Envelope } = KLOR.xmlToJson(KLOR.stringToXML(reply)!) as LayoutReply;
    const result = Envelope?.Body?.describeLayoutResponse?.result;
    return result && [result.recordTypeMappings ?? []].flat();
  } catch (error) {
    step.__logger.error(error);
    return undefined;
  }
}

interface LayoutReply {
  Envelope?: { Body?: { describeLayoutResponse?: { result?: { recordTypeMappings?: unknown } } } };
}
