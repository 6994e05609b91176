import { recordTypeNamed, shareDescribe } from "../utils/meta-data/describes.ts";
import type { SaveRequest } from "./save-request.ts";

/**
 * Mappings, formulas and other snippets set a record type by its name, which the record holds until it is saved. Code
 * snippets need the id: a line without one gets no price.
 */
export async function identifyRecordTypes({ headerRecord, detailRecords }: SaveRequest): Promise<void> {
  for (const { objName, records } of [headerRecord, ...detailRecords]) {
    const pairs = records.flatMap((record) =>
      record.targetRecordAsKeyValue.filter(({ key }) => key === "RecordTypeId"),
    );
    const describe = pairs.length > 0 && (await shareDescribe(objName).catch(() => undefined));
    if (!describe) continue;
    for (const pair of pairs) {
      const type = recordTypeNamed(describe.recordTypeInfos, pair.value);
      if (type) Object.assign(pair, { value: type.recordTypeId, value1: type.name });
    }
  }
}
