import { listOf } from "../impl/page-data.ts";
import { getAllReferences } from "../utils/data/reading/references.ts";
import { getIdForTable } from "../utils/meta-data/object-maps.ts";
import { type AnsweredSection, answeredSections } from "./answered-sections.ts";
import type { Pair, SavedRecord, SaveRequest } from "./save-request.ts";

/**
 * Code snippets make a field refer to another record by its id alone, and leave the name of the earlier one beside it.
 * Puts the right names into a snippet's answer. A record whose name the device doesn't know is shown by its id.
 */
export async function nameNewReferences(request: SaveRequest, answer: SaveRequest): Promise<void> {
  await Promise.all(answeredSections(request, answer).map(nameIn));
}

async function nameIn({ objName, records }: AnsweredSection): Promise<void> {
  const changes = records.map(({ record, before }) => {
    const pairs = changedPairs(record, before);
    const values = Object.fromEntries(pairs.map(({ key, value }) => [key, value]));
    return { pairs, values: { ...values, Id: getIdForTable(objName) } as Record<string, unknown> };
  });
  await getAllReferences({ data: changes.map(({ values }) => values), replaceReferenceWithString: true });
  for (const { pairs, values } of changes) for (const pair of pairs) pair.value1 = values[pair.key];
}

/**
 * The references with a new value but no new text, or whose text is missing. Some snippets write the id in place of the
 * text.
 */
function changedPairs({ targetRecordAsKeyValue }: SavedRecord, before?: SavedRecord): Pair[] {
  const earlier = new Map(before?.targetRecordAsKeyValue.map((pair) => [pair.key, pair]));
  return listOf<Pair>(targetRecordAsKeyValue).filter(({ key, value, value1 }) => {
    const { value: oldValue, value1: oldText } = earlier.get(key) ?? {};
    const lacksText = !value1 || value1 === value;
    const isChanged = value !== oldValue || (lacksText && oldText && oldText !== value);
    return key !== "Id" && isChanged && (lacksText || value1 === oldText);
  });
}
