import { listOf } from "../impl/page-data.ts";
import { isTicked, roundedFor, wantedBy } from "../utils/data/mapping/typed-values.ts";
import { shareDescribe, shareFields } from "../utils/meta-data/describes.ts";
import { hasRight } from "../utils/meta-data/rights.ts";
import { answeredSections } from "./answered-sections.ts";
import { storedDay, storedPair } from "./pairs.ts";
import type { Pair, SaveRequest } from "./save-request.ts";

/**
 * Brings the values from a code snippet into the form that their fields take. If a field can't take a value at all, it
 * keeps the earlier one: no page could be saved with the new one, and the technician may not even see the field. A
 * record that the org lets nobody change here keeps all its values.
 */
export async function fitToFields(request: SaveRequest, answer: SaveRequest): Promise<void> {
  for (const { objName, records } of answeredSections(request, answer)) {
    const fields = new Map((await shareFields(objName)).map((field) => [field.name, field]));
    const describe = fields.size > 0 ? await shareDescribe(objName) : undefined;
    for (const { record, before } of records) {
      if (before && !hasRight("updateable", record.targetRecordId, describe)) {
        record.targetRecordAsKeyValue = before.targetRecordAsKeyValue.map((pair) => ({ ...pair }));
        continue;
      }
      record.targetRecordAsKeyValue = listOf<Pair>(record.targetRecordAsKeyValue).flatMap((pair) => {
        const field = fields.get(pair.key);
        const type = field?.type;
        if (type === "date") pair.value = storedDay(pair.value);
        pair.value = roundedFor(field, pair.value); // or a sum would differ by a cent from that of the printed prices
        if (type === "boolean" && isTicked(pair.value) && pair.value !== true) pair.value = pair.value1 = "true";
        const wanted = wantedBy(type, storedPair(pair).value, pair.key);
        if (!wanted) return pair;
        $EXPR.Logger.error(`JS Snippet Error: ${pair.key} takes ${wanted}, not "${pair.value}"`);
        return before?.targetRecordAsKeyValue.find(({ key }) => key === pair.key) ?? [];
      });
    }
  }
}
