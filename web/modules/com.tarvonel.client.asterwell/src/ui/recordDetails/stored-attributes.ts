/** The technical attributes of a machine as the device has them. */
import { createQueue, packageName } from "#lib/utils";
import { payloadColumn } from "#modules/com.tarvonel.client.asterwell.offline.model/src/attribute-payload";
import { currentIdOf } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/change-log";
import { ask } from "#modules/com.tarvonel.client.asterwell.offline.model/src/event-bus";
import { ATTRIBUTE_OBJECTS } from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import type { AttributeIds, Values } from "#modules/com.tarvonel.client.asterwell.offline.model/src/requests";
import { isLocalId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import type { IBNode } from "../ibtree/node.ts";

/** What else an office keeps with an attribute stays there. */
export interface Attribute {
  label: string;
  unit?: string;
  /** "text", "number" or "boolean", in any letter case. */
  format: string;
  /** "YES" for what nobody may change. */
  readOnly?: string;
  /** The value itself. */
  defaultValue?: string | number | boolean | null;
}

export interface Section {
  title?: string;
  technicalAttributes: Attribute[];
}

/** The attributes of a machine, or the template that they can begin with. */
export interface StoredAttributes {
  row: Values & AttributeIds;
  payload: { fields: Section[] };
  /** The entries of its history. Only what is the machine's own has one. */
  history?: Values[];
}

/** Reads and saves come one after the other, since each change builds on what the one before has left. */
export const inTurn = createQueue();

/** Undefined where nothing is measured at the machine. Fails for values that can't be read. */
export async function readAttributes(machine: IBNode): Promise<StoredAttributes | undefined> {
  const found = await ask("ASTERWELL.FIND_TA_TEMPLATE_FOR_SELECTD_IB", { selectedIB: machine });
  if (Array.isArray(found)) {
    const [template] = found as Values[];
    return template && { row: template, payload: payloadOf(template) };
  }
  const [instance] = found.IbAttributesTemplateInstance as Values[];
  const history = found.IbAttributesHistory as Values[];
  const ids = { IBAttributeInstanceId: instance!["Id"], IBAttributeHistroryId: latestFirst(history)[0]?.["Id"] };
  return { row: { ...instance, ...ids } as StoredAttributes["row"], payload: payloadOf(instance!), history };
}

/** The device lists an entry that the org hasn't got yet last, although it is the latest. */
export function latestFirst(history: Values[]): Values[] {
  const last = history.at(-1);
  return last && !last["LastModifiedDate"] ? [last, ...history.slice(0, -1)] : history;
}

export function payloadOf(row: Values): StoredAttributes["payload"] {
  const payload = JSON.parse(String(row[payloadColumn(row)])) as StoredAttributes["payload"];
  for (const section of payload.fields) {
    section.technicalAttributes ??= []; // some offices write an empty list like this, or leave it out
    section.technicalAttributes.values(); // fails for what is no list
  }
  return payload;
}

/** Whether only the office may write them: the org would refuse a change, or the entry of the history that goes with it. */
export async function areOffices({ row }: StoredAttributes): Promise<boolean> {
  const { IBAttributeInstanceId: id } = row;
  const isKnown = id && !isLocalId(currentIdOf(id));
  const rights = [isKnown ? "updateable" : "createable", "createable"] as const;
  const closed = ATTRIBUTE_OBJECTS.map(packageName).map(async (objectName, at) => {
    const { DescribeResult } = await ask("ASTERWELL.GET_PAGELAYOUT", { objectName });
    const payload = DescribeResult?.fields.find(({ name }) => name === packageName("SM_Attr_Payload__c"));
    return [DescribeResult, payload].some((described) => described?.[rights[at]!] === false);
  });
  return (await Promise.all(closed)).includes(true);
}
