import { KLOR } from "#lib/utils";
import { sql } from "#lib/utils/sql";
import type { ObjectDescribe } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { batchesOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/batches";
import { isMaster } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/master-record-type";
import type { ServerRequest } from "../api.ts";
import { SQLSchema } from "../sqlschema.ts";
import type { SyncStep } from "./sync-step.ts";
import { StepTables } from "./tables.ts";

declare module "../api.ts" {
  interface RunState {
    /** The describes that this run has asked for, by object. */
    DESCRIBED?: Record<string, Promise<ObjectDescribe | null>>;
  }
}

/** How many record types fit into one request for their layouts. */
const RECORD_TYPES = 3;
const WITHOUT_LAYOUTS = ["Tarvonel_Processes__c", "Tarvonel_Config_Data__c"];

/** Asks the server for the describes of objects and their layouts, and stores them. */
export class StepObjectDescribes extends StepTables {
  /** Asks the server for an object's describe. Returns null if the technician may not see the object. */
  async _describeObject(this: SyncStep, objectName: string): Promise<ObjectDescribe | null> {
    const request: ServerRequest = {
      uri: `/services/data/v24.0/sobjects/${objectName}/describe`,
      method: "GET",
      methodName: "ObjectDescribe",
      data: { eventType: "SYNC", eventName: objectName },
    };
    const { answer } = await this._attempt<ObjectDescribe>(request); // refused only if the object is hidden
    return answer ?? null;
  }

  /** The describe that the device holds, or null. */
  async _getObjectDescribe(objectName: string): Promise<ObjectDescribe | null> {
    const [row] = await this._query<{ object_describe: string }>(
      sql`SELECT * FROM SFObjectDescribe WHERE object_name = ${objectName}`,
    );
    return KLOR.toObject<ObjectDescribe | undefined>(row?.object_describe || undefined) ?? null;
  }

  /**
   * Updates what the device knows about the object, once per run. Returns null if the object can't be described. The first
   * request is sent alone: where the org has retired the version that it asks for, the device finds another one for all.
   */
  _ensureSObjectDescribeExists(this: SyncStep, objectName: string): Promise<ObjectDescribe | null> {
    const describes = this._shared("DESCRIBED", {});
    const [first] = Object.values(describes);
    describes[objectName] ??= first
      ? first.catch(() => null).then(() => this.#renewDescribe(objectName))
      : this.#renewDescribe(objectName);
    return describes[objectName];
  }

  /** Stores the list values and the page of each record type. */
  async _describeLayoutsBatch(this: SyncStep, { name, recordTypeInfos }: ObjectDescribe): Promise<void> {
    if (!this.__qualifiesForLayoutDescribe(name)) return;
    const ids = (recordTypeInfos ?? [])
      .filter((recordType) => !isMaster(recordType))
      .map(({ recordTypeId }) => recordTypeId);
    await this.__describeLayoutsBatchInternal(name, ids);
  }

  __qualifiesForLayoutDescribe(objectName: string): boolean {
    return !WITHOUT_LAYOUTS.some((name) => objectName === `${KLOR.OrgNamespace}__${name}`);
  }

  /** Sends one request at a time, even for several objects. */
  async __describeLayoutsBatchInternal(this: SyncStep, objectName: string, recordTypeIds: string[]): Promise<void> {
    const inTurn = (ids: string[]) =>
      new Promise<void>((resolve, reject) => {
        const ask = () => this._describeLayouts(objectName, ids).then(resolve, reject);
        this._synchronize("describeLayouts", (done) => void ask().finally(done));
      });
    await Promise.all(batchesOf(recordTypeIds, RECORD_TYPES).map(inTurn));
  }

  /** Without record types, the server describes the layouts of all. */
  async _describeLayouts(this: SyncStep, objectName: string, recordTypeIds?: string[]): Promise<void> {
    const reply: unknown = await this._initHTTPServiceRequest({
      protocol: "SOAP",
      methodName: "describeLayout",
      data: { eventType: "SYNC", eventName: objectName },
      soapData: { sObjectType: objectName, recordTypeIds },
    });
    await this.__describeLayoutsBatchInternalResult(objectName, reply);
  }

  async __describeLayoutsBatchInternalResult(this: SyncStep, objectName: string, reply: unknown): Promise<void> {
    const mappings = this.#recordTypeMappingsIn(reply);
    if (!mappings) return;
    const object_layout_describe = JSON.stringify({ recordTypeMappings: mappings });
    await this._insertMetadata("SFObjectLayoutDescribe", [{ object_name: objectName, object_layout_describe }]);
  }

  async #renewDescribe(this: SyncStep, objectName: string): Promise<ObjectDescribe | null> {
    const describe = await this._describeObject(objectName);
    if (!describe) return null;
    SQLSchema.addSObjectSchema(describe);
    const row = {
      object_name: describe.name,
      object_describe: JSON.stringify(describe),
      key_prefix: describe["keyPrefix"],
      label: describe.label,
    };
    await this._insertUpdateMetadata("SFObjectDescribe", row, { object_name: describe.name });
    void this._track(this._describeLayoutsBatch(describe)).fail((error: unknown) => {
      this.__logger.error(error);
      this._fail();
    });
    return describe;
  }

  #recordTypeMappingsIn(reply: unknown): unknown[] | undefined {
    if (typeof reply !== "string") return undefined;
    try {
      const { Envelope } = KLOR.xmlToJson(KLOR.stringToXML(reply)!) as LayoutReply;
      const result = Envelope?.Body?.describeLayoutResponse?.result;
      return result && [result.recordTypeMappings ?? []].flat();
    } catch (error) {
      this.__logger.error(error);
      return undefined;
    }
  }
}

interface LayoutReply {
  Envelope?: { Body?: { describeLayoutResponse?: { result?: { recordTypeMappings?: unknown } } } };
}
