import { answeredSections } from "./answered-sections.ts";
import type { Pair, SavedRecord, SaveRequest } from "./save-request.ts";

/** Sections may overlap: copies a code snippet's changes to a line into all sections that show it. */
export function shareChanges(request: SaveRequest, answer: SaveRequest): void {
  const records = answeredSections(request, answer).flatMap((section) => section.records);
  const changes = new Map<string | undefined, Pair[]>();
  for (const { record, before } of records) {
    const id = record.targetRecordId;
    if (id) changes.set(id, [...(changes.get(id) ?? []), ...changedPairs(record, before)]);
  }
  // if a field has two pairs, the last one counts
  for (const { record } of records) {
    const shared = changes.get(record.targetRecordId) ?? [];
    record.targetRecordAsKeyValue.push(...shared.map((pair) => ({ ...pair })));
  }
}

function changedPairs({ targetRecordAsKeyValue }: SavedRecord, before?: SavedRecord): Pair[] {
  const earlier = new Map(before?.targetRecordAsKeyValue.map(({ key, value }) => [key, value]));
  return targetRecordAsKeyValue.filter(({ key, value }) => String(value ?? "") !== String(earlier.get(key) ?? ""));
}
