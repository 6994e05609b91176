/*
 * Asks the org, object by object, which choices its record types allow, and stores the answers in
 * two tables. The objects and their record types come from the run's describes, so these have to
 * be learned first. Perform sorts each object into answered or unanswered, and cleanup uses both
 * groups to decide which stored rows to replace, keep or delete.
 */
import { KLOR } from "#lib/utils";
import { type Sql, sql } from "#lib/utils/sql";
import { Facade } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import { SQLSchema } from "#modules/com.tarvonel.client.offline.sal.model/src/sqlschema";
import { isMaster } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/master-record-type";
import { RPRuntimeMode, SoapRequest } from "#modules/com.tarvonel.client.sal/src/impl";
import { creatingIfMissing } from "../own-tables.ts";
import { SyncProvider } from "./sync-provider.ts";

/**
 * Passed both to getSoapUrl and to the request's body, so that the two can't differ.
 */
const SOAP_VERSION = "28";

/** Downloads the choices that each record type allows. */
export class DescribeLayoutProvider extends SyncProvider {
  protected readonly messages = {
    beforerun: "Before starting describe layout record type sync",
    step: "Describing layout record type",
    success: "Describe layout record type sync finished successfully",
    status: "cleaning up describe layout record type sync provider",
  };

  /**
   * The answers by object name, as the org sent them: one mapping or a list. Cleanup wraps and
   * flattens them for SFObjectLayoutDescribe, so that one always gets a list.
   */
  readonly #mappings = new Map<string, unknown>();
  /** The objects for which the org gave no answer. The device keeps what it has stored for them. */
  readonly #untold: string[] = [];

  protected async perform(): Promise<void> {
    const { UserSessionId } = await this.sync.getServerUser();
    const asked = [...this.sync.describes.values()].map(async ({ name, recordTypeInfos = [] }) => {
      const recordTypes = recordTypeInfos.filter((recordType) => !isMaster(recordType));
      // Such an object ends up in neither group, so cleanup deletes the rows that it may still
      // have from earlier syncs.
      if (recordTypes.length === 0) return;
      const recordTypeIds = recordTypes.map(({ recordTypeId }) => recordTypeId);
      const mappings = await describeLayouts({ sObjectType: name, recordTypeIds }, UserSessionId);
      if (mappings) this.#mappings.set(name, mappings);
      else this.#untold.push(name);
    });
    // A failed request doesn't reject here, since describeLayouts catches its own errors. One
    // object without an answer therefore doesn't end the run or hold up the others.
    await Promise.all(asked);
  }

  override cleanup(): Sql[] {
    // The order matters: the tables have to exist before rows are deleted, and old rows have to go
    // before new ones come in. If A gave no answer, B did, and C has no record types left, A keeps
    // its rows, B's are replaced and C's are deleted.
    return [
      ...["DescribeLayout", "SFObjectLayoutDescribe"].map(creatingIfMissing),
      sql`DELETE FROM DescribeLayout WHERE ObjectName NOT IN (${this.#untold})`,
      sql`DELETE FROM SFObjectLayoutDescribe WHERE object_name NOT IN (${this.#untold})`,
      ...[...this.#mappings].flatMap(([name, mappings]) => [
        SQLSchema.getInsertQuery("DescribeLayout", {
          ObjectName: name,
          DescribeLayoutResult: JSON.stringify(mappings),
        }),
        SQLSchema.getInsertQuery("SFObjectLayoutDescribe", {
          object_name: name,
          object_layout_describe: JSON.stringify({ recordTypeMappings: [mappings].flat() }),
        }),
      ]),
    ];
  }
}

/** Undefined if the org doesn't tell. Without a mapping, a field offers all of its choices. */
async function describeLayouts(
  question: { sObjectType: string; recordTypeIds: string[] },
  sessionId?: string,
): Promise<unknown> {
  const methodName = "describeLayout";
  try {
    const { data } = await Facade.createHTTPRequest().execute<string>({
      uri: new RPRuntimeMode().getSoapUrl("", SOAP_VERSION),
      method: "POST",
      headers: { SOAPAction: methodName, "Content-Type": "text/xml" },
      data: new SoapRequest({ sessionId, apiVersion: SOAP_VERSION })._getData(question, { methodName }),
    });
    // A reply that can't be parsed throws into the catch below, while one that lacks a level gives
    // undefined. Both count as no answer.
    const { Envelope } = KLOR.xmlToJson(KLOR.stringToXML(data)!) as LayoutReply;
    return Envelope?.Body?.describeLayoutResponse?.result?.recordTypeMappings;
  } catch (error) {
    KLOR.getLoggingService().getLogger().error(`The layouts of ${question.sObjectType} can't be read: ${error}`);
    return undefined;
  }
}

/**
 * Each level is optional because the reply is only cast to this type, not checked.
 */
interface LayoutReply {
  Envelope?: { Body?: { describeLayoutResponse?: { result?: { recordTypeMappings?: unknown } } } };
}

KLOR.Package("com.tarvonel.client.asterwell.sync.service.impl").Class("DescribeLayoutProvider", DescribeLayoutProvider);
