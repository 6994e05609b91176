/** Reads and writes the local database: records, their changes, metadata and caches. */
import { KLOR } from "#lib/utils";
import { Field as BaseField } from "#modules/com.tarvonel.client.data/src/impl";
import { FieldSet } from "./utils/records/field-set.ts";
import { OfflineRecord } from "./utils/records/record.ts";
import { RecordSet } from "./utils/records/record-set.ts";
import { VirtualRecord } from "./utils/records/virtual-record.ts";

export * from "./utils/cache.ts";
export * from "./utils/data.ts";
export * from "./utils/db-log-target.ts";
export * from "./utils/expressions.ts";
export * from "./utils/files/attachments.ts";
export * from "./utils/meta-data.ts";
export { execQuery, type Query } from "./utils/query.ts";
export * from "./utils/sync-data.ts";
export * from "./utils/system-data.ts";
export { FieldSet, OfflineRecord, RecordSet, VirtualRecord };

const utils = KLOR.Package("com.tarvonel.client.offline.sal.model.utils");
utils.Class("Field", class Field extends BaseField {});
utils.Class("FieldSet", FieldSet);
utils.Class("VirtualRecord", VirtualRecord);
utils.Class("Record", OfflineRecord);
utils.Class("RecordSet", RecordSet);

// the configuration may have asked for the log target before its class was there
KLOR.getLoggingService().generateMissingLogTargets();
