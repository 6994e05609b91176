import { listOf } from "../impl/page-data.ts";
import { newIdFor } from "../utils/data/writing/local-ids.ts";
import { answeredSections } from "./answered-sections.ts";
import type { Pair, SavedRecord, SaveRequest } from "./save-request.ts";

/**
 * A page tells its lines apart by their ids, and copied lines by their sources. Gives ids to lines that a code snippet
 * has added or copied, if the page would otherwise mistake them for other lines.
 */
export function identifyLines(request: SaveRequest, answer: SaveRequest): void {
  const [_header, ...sections] = answeredSections(request, answer);
  for (const { objName, records } of sections) {
    const ids = records.map(({ record }) => idOf(record));
    const sources = records.map(({ record }) => record.sourceRecordId);
    for (const [index, { record }] of records.entries()) {
      const [id, source] = [ids[index], sources[index]];
      const isDistinct = id
        ? ids.indexOf(id) === index
        : source && sources.indexOf(source) === sources.lastIndexOf(source);
      if (!isDistinct) giveId(record, newIdFor(objName));
    }
  }
}

function idOf({ targetRecordId, targetRecordAsKeyValue }: SavedRecord): unknown {
  const pair = listOf<Pair>(targetRecordAsKeyValue).findLast(({ key }) => key === "Id");
  return pair ? pair.value : targetRecordId;
}

function giveId(record: SavedRecord, id: string): void {
  const others = listOf<Pair>(record.targetRecordAsKeyValue).filter(({ key }) => key !== "Id");
  record.targetRecordId = id;
  record.targetRecordAsKeyValue = [...others, { key: "Id", value: id }];
}
