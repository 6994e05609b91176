/** The database of a device after its first sync, with a few objects and no records. */

import { KLOR } from "#lib/utils";
import type { Sql } from "#lib/utils/sql";
import { SQLSchema } from "../sqlschema.ts";
import { findTable } from "../tables.ts";
import { insertInto } from "../utils/statements.ts";

/** By key prefix. */
const OBJECTS = {
  "001": "Account",
  "003": "Contact",
  a0W: "ZAVAZ__Service_Order__c",
  a0L: "ZAVAZ__Service_Order_Line__c",
  a2F: "ZAVAZ__Tarvonel_Config_Data__c",
  a2P: "ZAVAZ__Tarvonel_Processes__c",
  a2R: "ZAVAZ__Code_Snippet_Manifest__c",
  a2S: "ZAVAZ__Code_Snippet__c",
};

/** Returns the statements that create it. */
export function emptyDevice(): Sql[] {
  KLOR.OrgNamespace = "ZAVAZ";
  const describes = Object.entries(OBJECTS).map(([prefix, name]) => describeOf(name, prefix));
  for (const describe of describes) SQLSchema.addSObjectSchema(describe);
  return [
    ...Object.keys(SQLSchema.tables).map((table) => SQLSchema.getCreateQuery(table)),
    ...describes.map((describe) =>
      insertInto("SFObjectDescribe", {
        object_name: describe.name,
        object_describe: JSON.stringify(describe),
        key_prefix: describe.keyPrefix,
        label: describe.label,
      }),
    ),
  ];
}

/** The describe that the server would send for an object of the catalogue. */
function describeOf(name: string, keyPrefix: string) {
  const fields = Object.entries(findTable(name)!.columns).map(([field, { sftype = "id", referenceTo = [] }]) => ({
    name: field,
    label: field,
    type: sftype,
    referenceTo,
    relationshipName: sftype === "reference" ? field.replace(/Id$/, "").replace(/__c$/, "__r") : null,
    nameField: field === "Name",
    scale: sftype === "double" ? 6 : 0,
  }));
  const master = { recordTypeId: "012000000000000AAA", name: "Principal" }; // the name that French technicians see
  const recordTypeInfos = [{ ...master, defaultRecordTypeMapping: true }];
  return { name, label: name, keyPrefix, fields, recordTypeInfos };
}
