import { NUMBER_TYPES } from "#lib/utils";
import { listOf } from "../impl/page-data.ts";
import { isTicked, wantedBy } from "../utils/data/mapping/typed-values.ts";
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
    const fields = await shareFields(objName);
    const types = new Map(fields.map(({ name, type }) => [name, type]));
    const scales = new Map(fields.map(({ name, scale }) => [name, scale]));
    const describe = types.size > 0 ? await shareDescribe(objName) : undefined;
    for (const { record, before } of records) {
      if (before && !hasRight("updateable", record.targetRecordId, describe)) {
        record.targetRecordAsKeyValue = before.targetRecordAsKeyValue.map((pair) => ({ ...pair }));
        continue;
      }
      record.targetRecordAsKeyValue = listOf<Pair>(record.targetRecordAsKeyValue).flatMap((pair) => {
        const type = types.get(pair.key);
        if (type === "date") pair.value = storedDay(pair.value);
        if (NUMBER_TYPES.includes(type ?? "")) pair.value = rounded(pair.value, scales.get(pair.key));
        if (type === "boolean" && isTicked(pair.value) && pair.value !== true) pair.value = pair.value1 = "true";
        const wanted = wantedBy(type, storedPair(pair).value, pair.key);
        if (!wanted) return pair;
        $EXPR.Logger.error(`JS Snippet Error: ${pair.key} takes ${wanted}, not "${pair.value}"`);
        return before?.targetRecordAsKeyValue.find(({ key }) => key === pair.key) ?? [];
      });
    }
  }
}

/** The org rounds, too: without it, a customer would sign a sum that differs by a cent from that of the printed prices. */
function rounded(value: unknown, scale: unknown): unknown {
  const [, decimals = ""] = /^-?\d*\.(\d+)$/.exec(String(value ?? "")) ?? [];
  const isFiner = typeof scale === "number" && Number(decimals.slice(scale)) > 0;
  return isFiner ? Number(Number(value).toFixed(scale)) : value;
}
