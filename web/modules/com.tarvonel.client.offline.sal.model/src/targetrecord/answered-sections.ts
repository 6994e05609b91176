import { listOf } from "../impl/page-data.ts";
import type { SavedRecord, SaveRequest } from "./save-request.ts";

export interface Section {
  objName: string;
  records: SavedRecord[];
}

/** The header and each line section of a request, with what a code snippet has made of it. Snippets may leave some out. */
export function answeredSections(request: SaveRequest, answer: SaveRequest): [Section, answered?: Section][] {
  const answers = listOf(answer.detailRecords);
  return [
    [request.headerRecord, answer.headerRecord],
    ...request.detailRecords.map((section): [Section, Section?] => [
      section,
      answers.find(({ aliasName }) => aliasName === section.aliasName),
    ]),
  ];
}
