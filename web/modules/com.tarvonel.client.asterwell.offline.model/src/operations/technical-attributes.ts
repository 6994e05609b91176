/** Measurements of a machine. They start from a template for its product, and their history has one entry a day. */

import { DatetimeUtil } from "#lib/datetimeutils";
import { KLOR, packageName } from "#lib/utils";
import { type Sql, sql, sqlName } from "#lib/utils/sql";
import type { Answer, Ask } from "#modules/com.tarvonel.client.mvc/src/api";
import { copiedTo } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/mapping/date-words";
import { readOrRetry } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import { selectFrom } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { payloadColumn } from "../attribute-payload.ts";
import { changeLog } from "../edits/change-log.ts";
import { newIdFor } from "../edits/new-ids.ts";
import type { Edit } from "../edits/planned-edit.ts";
import { SyncData } from "../edits/sync-data.ts";
import { ExplorerOperation, SavingOperation } from "../explorer-operation.ts";
import { readRows } from "../read-rows.ts";
import { ATTRIBUTE_OBJECTS, columnOf, type StoredRecord, tableOf } from "../records.ts";
import type { AttributeIds, Values } from "../requests.ts";

type Find = "ASTERWELL.FIND_TA_TEMPLATE_FOR_SELECTD_IB";
type Save = "ASTERWELL.SAVE_TA_TEMPLATE_INSTANCE_FOR_SELECTD_IB";
type Update = "ASTERWELL.UPDATE_TA_TEMPLATE_FOR_SELECTD_IB";

const [INSTANCE, HISTORY] = ATTRIBUTE_OBJECTS;

/**
 * Finds a machine's attributes. If it has none, finds the templates for its product, its product line or its product family.
 */
export class FindTechnicalAttributeTemplateForIB extends ExplorerOperation<Find> {
  protected override async perform({ selectedIB }: Ask<Find>): Promise<Answer<Find>> {
    const machine = changeLog().allIdsOf(selectedIB.id);
    const ofMachine = { [packageName("SM_Installed_Product_Id__c")]: machine };
    const [instances, history] = await Promise.all([
      read(selectFrom<string>(packageName(INSTANCE), ofMachine)),
      // entries that the org hasn't received yet have no time, and so come last
      read(sql`${selectFrom<string>(packageName(HISTORY), ofMachine)} ORDER BY LastModifiedDate DESC`),
    ]);
    if (instances.length === 0) return findTemplates(machine);
    return { IbAttributesTemplateInstance: await filledFirst(instances), IbAttributesHistory: history };
  }

  /** Offers no template, since a machine whose attributes can't be read may well have some. */
  protected override recover(): Answer<Find> {
    return [];
  }
}

/**
 * Two devices may have started from the same template without knowing of each other. The attributes that somebody has filled in
 * come first.
 */
async function filledFirst(instances: StoredRecord[]): Promise<StoredRecord[]> {
  if (instances.length < 2) return instances;
  const Id = instances.map((instance) => String(instance[packageName("SM_Instance_Template_Id__c")]));
  const templates = await readRows(selectFrom<string>(packageName("SM_Attributes_Template__c"), { Id }));
  const payloadOf = (row: Values) => String(row[payloadColumn(row)]).replace(/\s/g, "");
  const untouched = templates.map(payloadOf);
  const isUntouched = (instance: StoredRecord) => Number(untouched.includes(payloadOf(instance)));
  return instances.toSorted((a, b) => isUntouched(a) - isUntouched(b));
}

async function findTemplates(machine: string[]): Promise<StoredRecord[]> {
  const [product] = await read(sql`SELECT * FROM Product2 WHERE Id IN
    (SELECT ${columnOf("Product__c")} FROM ${tableOf("IB")} WHERE Id IN (${machine}))`);
  const levels = {
    SM_Product__c: product?.Id,
    SM_Product_Line__c: product?.[packageName("Product_Line__c")],
    SM_Product_Family__c: product?.["Family"],
  };
  for (const [column, value] of Object.entries(levels)) {
    if (!value) continue;
    const templates = await read(sql`SELECT * FROM ${sqlName(packageName("SM_Attributes_Template__c"))} WHERE Id IN
      (SELECT ${columnOf("SM_Attribute_Template_Id__c")} FROM ${sqlName(packageName("SM_Product_Attributes__c"))}
        WHERE ${columnOf(column)} = ${value})`);
    if (templates.length > 0) return templates;
  }
  return [];
}

function read(query: Sql): PromiseLike<StoredRecord[]> {
  return readOrRetry<StoredRecord>({ query });
}

/** Gives a machine the attributes of a template. */
export class SaveTechnicalAttributeTemplateInstanceForIB extends SavingOperation<Save> {
  protected override readonly failure = {};

  protected override async perform({ data, selectedIBNode }: Ask<Save>): Promise<AttributeIds> {
    const instance = await newEntry(INSTANCE, data, selectedIBNode.id, data["Id"]);
    const history = await newEntry(HISTORY, data, selectedIBNode.id, instance.values.Id);
    await SyncData.writeRecords([instance, history]);
    return { IBAttributeInstanceId: instance.values.Id, IBAttributeHistroryId: history.values.Id };
  }
}

/** Stores changed attributes. The values of earlier days stay in the history. */
export class UpdateTechnicalAttributeTemplateForIB extends SavingOperation<Update> {
  protected override readonly failure = {};

  protected override async perform({ data, asRead, histroryData, selectedIBNode }: Ask<Update>): Promise<AttributeIds> {
    const { IBAttributeInstanceId: instanceId, IBAttributeHistroryId: historyId } = data;
    if (!instanceId) throw new Error(`The attributes of ${selectedIBNode.id} have not been stored yet`);
    const instance = { ...changedEntry(INSTANCE, instanceId, data), asRead };
    if (historyId && isOfToday(historyId, histroryData ?? [], data)) {
      await SyncData.writeRecords([instance, changedEntry(HISTORY, historyId, data)]);
      return {};
    }
    const history = await newEntry(HISTORY, data, selectedIBNode.id, instanceId);
    await SyncData.writeRecords([instance, history]);
    return { IBAttributeHistroryId: history.values.Id };
  }
}

/**
 * Whether changes still go into this entry: if it is today's, or if the org hasn't received the latest entry yet. The history may
 * have been read before the entry was made; then the date of the attributes counts.
 */
function isOfToday(historyId: string, history: Values[], data: Values): boolean {
  const isWaiting = !history.at(-1)?.["LastModifiedDate"];
  const entry = history.find(({ Id }) => Id === historyId) ?? data;
  return isWaiting || copiedTo("date", entry["LastModifiedDate"]) === DatetimeUtil.getCurrentDatetime("YYYY-MM-DD");
}

async function newEntry(object: string, data: Values, machineId: string, origin: Values[string]): Promise<Edit> {
  const objectName = packageName(object);
  const values = {
    Id: await newIdFor(objectName),
    [packageName("SM_Attr_Payload__c")]: data[payloadColumn(data)],
    [packageName("SM_Attr_Type__c")]:
      data[packageName("SM_Attr_Type_Template__c")] ?? data[packageName("SM_Attr_Type__c")],
    [packageName("SM_Installed_Product_Id__c")]: machineId,
    [packageName("SM_Instance_Template_Id__c")]: origin,
    LastModifiedDate: "",
  };
  return { objectName, operation: "insert", values };
}

function changedEntry(object: string, Id: string, data: Values): Edit {
  const values = { Id, [packageName("SM_Attr_Payload__c")]: data[payloadColumn(data)] };
  return { objectName: packageName(object), operation: "update", values };
}

const operations = KLOR.Package("com.tarvonel.client.asterwell.offline.model.operations");
operations.Class("FindTechnicalAttributeTemplateForIB", FindTechnicalAttributeTemplateForIB);
operations.Class("SaveTechnicalAttributeTemplateInstanceForIB", SaveTechnicalAttributeTemplateInstanceForIB);
operations.Class("UpdateTechnicalAttributeTemplateForIB", UpdateTechnicalAttributeTemplateForIB);
