import type { Row, TableName } from "#modules/com.tarvonel.client.offline.sal.model/src/tables";

/** Rows of a local table that the org configures, in the order in which they are shown. Missing values are empty. */
export type Rows<Name extends TableName> = Partial<Row<Name>>[];
