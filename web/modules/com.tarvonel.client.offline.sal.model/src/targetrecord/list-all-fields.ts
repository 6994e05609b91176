import { shareFields } from "../utils/meta-data/describes.ts";
import type { SaveRequest } from "./save-request.ts";

/** Listed without a value, these would look to a snippet as if they were known. */
const ONLY_WITH_VALUE = ["Id", "RecordTypeId"];

/**
 * A new line holds only what was filled in, but code snippets can write only to the fields that they find: the line's
 * price would count for the order, and stand nowhere in the line. Adds the other fields without a value.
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
