import { AbstractExtension, EventDispatcher } from "#lib/api";
import type { Services } from "#lib/core";
import { KLOR } from "#lib/utils";
import { connectRequests } from "#modules/com.tarvonel.client.dpxconsole/src/utils/connect-requests";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import { recordsOf } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/saving/records-to-save";
import { writeTogether } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/writing/write-together";
import { writeSyncRecords } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change-log";
import {
  type ComputedFields,
  forgetSentFields,
  noteComputedFields,
  readComputedFields,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/computed-fields";
import { currentIdOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import { objectNameIn } from "../layout-fields.ts";
import { isSameValue, storedValue } from "../values.ts";
import { type ComputedPage, completedFields, computeFields, writeResults } from "./compute-fields.ts";
import { noteNames } from "./record-names.ts";
import { fieldsIn, isFormula, ruleSets } from "./rule-sets.ts";

/**
 * Runs the formulas again after a data sync has brought others' changes, since a total saved here lacks their lines. The result
 * is stored as if the technician had opened the record and saved it. With field merge the same sync sends it.
 */
export class ComputeAnewExtension extends AbstractExtension {
  override async perform(manager: unknown): Promise<void> {
    const syncs = manager as Services["com.tarvonel.client.syncmanager"];
    const lacking = syncs.getState("ORDERS_LACKING_LINES") ?? [];
    const found = await readComputedFields();
    const [saved, later] = [false, true].map((isLacking) => {
      return found.filter(({ recordId }) => lacking.includes(currentIdOf(recordId)) === isLacking);
    }) as [ComputedFields[], ComputedFields[]];
    if (saved.length === 0) return;
    await forgetSentFields(later.map(({ recordId }) => recordId));
    if (syncs.getState("HAS_COMPUTED_ANEW")) return; // once a sync: the office may change each result in turn
    const bus = new EventDispatcher();
    await connectRequests(bus);
    let hasChanged = false;
    const isComputedElsewhere = (recordId: string) =>
      syncs.getState("AT_SERVER")?.[currentIdOf(recordId)]?.isComputedElsewhere;
    // if another page has saved the record since, the office may have locked it, and the org would refuse the result
    const due = saved.filter(({ recordId, isEarlier }) => !isEarlier || isComputedElsewhere(recordId));
    for (const fields of due) if (await computeAnew(bus, fields)) hasChanged = true;
    // without field merge, whole records are sent, and would conflict with everything that others have changed
    if (hasChanged && syncs.getState("IsFieldMergeEnabled")) syncs.setState("HAS_COMPUTED_ANEW", true);
  }
}

/** Returns whether anything has changed. If the formulas give the same result as before, the server's value stays. */
async function computeAnew(bus: EventDispatcher, { processId, values, ...saved }: ComputedFields): Promise<boolean> {
  const recordId = currentIdOf(saved.recordId);
  const layout = await request(bus, "DPXDELIVERY.GET_PAGELAYOUT", { processId });
  if ("error" in layout) return false; // the office has taken the process away
  const { lookupDisplayFieldMap, page } = layout;
  const question = { recordId, processId, lookupDisplayFieldMap, requesterId: "SYNC" };
  const data = await request(bus, "DPXDELIVERY.GET_PAGEDATA", question);
  if (data.getError()) return false; // the record is gone

  const layouts = [page.header.headerLayout, ...page.details.map(({ DetailLayout }) => DetailLayout)];
  const describes = layouts.map(objectNameIn).map(async (objectName) => {
    return [objectName, await request(bus, "DPXDELIVERY.DESCRIBE_OBJECT", { objectName })] as const;
  });
  const objects = Object.fromEntries(await Promise.all(describes));
  const rules = ruleSets(layout, objects, isFormula);
  await noteNames(data.getRawValues(), layout, fieldsIn(rules));
  const before = { ...data.getRawValues() };
  const computedPage: ComputedPage = {
    objMetadataMap: objects,
    getFieldUpdateRulesHash: () => rules,
    applyFieldUpdateResults: (values, response, fields, types) =>
      writeResults(values, response, fields, { types, objects }),
  };
  const { computed } = computeFields(computedPage, data, "change");
  // if a formula only completes a field, others may have typed something different there
  const completed = completedFields(rules);
  const isKnown = (field: string, value: unknown) =>
    isSameValue(value, values[field]) || (completed.includes(field) && isSameValue(value, storedValue(before[field])));
  if (!computed || Object.entries(computed.values).every(([field, value]) => isKnown(field, value))) return false;

  const { header, lines } = await recordsOf(data, layout);
  const written = await writeTogether({ requests: [header, ...lines.map((line) => line.request)] });
  await writeSyncRecords(written);
  await noteComputedFields({ recordId, processId, values: { ...values, ...computed.values }, lines: computed.lines });
  return written.updateRecords.length > 0;
}

KLOR.Package("com.tarvonel.client.dpxdelivery.engine").Class("ComputeAnewExtension", ComputeAnewExtension);
