/** A machine's technical attributes as they are stored on the device. */
import { createQueue, packageName } from "#lib/utils";
import { payloadColumn } from "#modules/com.tarvonel.client.asterwell.offline.model/src/attribute-payload";
import { currentIdOf } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/change-log";
import { ask } from "#modules/com.tarvonel.client.asterwell.offline.model/src/event-bus";
import { ATTRIBUTE_OBJECTS } from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import type { AttributeIds, Values } from "#modules/com.tarvonel.client.asterwell.offline.model/src/requests";
import { isLocalId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import type { IBNode } from "../ibtree/node.ts";

/** An attribute may have further members, which are kept. */
export interface Attribute {
  label: string;
  unit?: string;
  /** "text", "number" or "boolean", in any letter case. */
  format: string;
  /** "YES" if the value can't be changed. */
  readOnly?: string;
  defaultValue?: string | number | boolean | null;
}

export interface Section {
  title?: string;
  technicalAttributes: Attribute[];
}

/** The attributes of a machine, or the template that they start from. */
export interface StoredAttributes {
  row: Values & AttributeIds;
  payload: { fields: Section[] };
  /** The entries of the history. Undefined for a template. */
  history?: Values[];
}

/** Reads and saves run one after another, since each change builds on the result of the one before. */
export const inTurn = createQueue();

/** Undefined if the machine has no attributes and no template. Fails if the values can't be read. */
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

/** An entry that the org hasn't received yet is listed last, although it is the latest. */
export function latestFirst(history: Values[]): Values[] {
  const last = history.at(-1);
  return last && !last["LastModifiedDate"] ? [last, ...history.slice(0, -1)] : history;
}

export function payloadOf(row: Values): StoredAttributes["payload"] {
  const payload = JSON.parse(String(row[payloadColumn(row)])) as StoredAttributes["payload"];
  for (const section of payload.fields.values()) {
    section.technicalAttributes ??= []; // some offices write null for an empty list, or leave it out
    section.technicalAttributes.values(); // throws if it isn't a list
  }
  return payload;
}

/** Whether only the office may change them. The org would then refuse the technician's change, or its entry in the history. */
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
