import { shareFields } from "../utils/meta-data/describes.ts";
import type { SaveRequest } from "./save-request.ts";

/** If they were listed without a value, snippets would take them for known. */
const ONLY_WITH_VALUE = ["Id", "RecordTypeId"];

/**
 * Adds the fields that have no value. A new line holds only what was filled in, but code snippets can write only to
 * fields that they find: the line's price would count towards the order's, but the line itself wouldn't show it.
 */
export async function listAllFields({ detailRecords }: SaveRequest): Promise<void> {
  for (const { objName, records } of detailRecords) {
    const names = (await shareFields(objName)).map(({ name }) => name);
    for (const { targetRecordAsKeyValue: pairs } of records) {
      const listed = new Set([...ONLY_WITH_VALUE, ...pairs.map(({ key }) => key)]);
      pairs.push(...names.filter((name) => !listed.has(name)).map((key) => ({ key })));
    }
  }
}
