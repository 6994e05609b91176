import { listOf } from "../impl/page-data.ts";
import type { SavedRecord, SaveRequest } from "./save-request.ts";

interface Section {
  objName: string;
  records: SavedRecord[];
}

/** The records that a code snippet has returned for a section, each with its earlier version. */
export interface AnsweredSection {
  objName: string;
  records: { record: SavedRecord; before?: SavedRecord }[];
}

/** The header and the line sections of a request. Snippets may leave some out. */
export function answeredSections(request: SaveRequest, answer: SaveRequest): AnsweredSection[] {
  const answers = listOf(answer.detailRecords);
  return [
    answeredSection(request.headerRecord, answer.headerRecord),
    ...request.detailRecords.map((section) =>
      answeredSection(
        section,
        answers.find(({ aliasName }) => aliasName === section.aliasName),
      ),
    ),
  ];
}

/** New lines have no id yet. */
function answeredSection({ objName, records }: Section, answered?: Section): AnsweredSection {
  return {
    objName,
    records: listOf(answered?.records).map((record, index) => ({
      record,
      before: records.find(({ targetRecordId: id }) => id && id === record.targetRecordId) ?? records[index],
    })),
  };
}
