import { type Field, findObject } from "#org/crm/objects";
import type { CrmRecord } from "#org/crm/records";
import { clock, syncTime } from "#org/crm/times";
import { runQuery } from "#org/query/query";
import { type Entry, textOf } from "#org/service/envelope";
import { criterion, joined, lookFor, type Place } from "#org/service/query-text";
import type { Call, SyncEvent } from "#org/service/sync-event";
import { stockOf } from "#org/service/technician";

/** A configured search of one object, for technicians who search beyond their device. */
export const search: SyncEvent = (call) => {
  const { request, crm } = call;
  const asked = (key: string) => textOf(request.valueMap, key) ?? "";
  const searched = crm.find(asked("ObjectId"));
  const object = findObject(String(searched?.["ZAVAZ__Target_Object_Name__c"]));
  if (!searched || !object) return { valueMap: [] };

  const fields = crm.whereAny("ZAVAZ__Tarvonel_Config_Data__c", "ZAVAZ__Expression_Rule__c", [searched.Id]);
  const used = (use: string) =>
    fields
      .filter((field) => field["ZAVAZ__Search_Object_Field_Type__c"] === use && describedBy(field))
      .sort((a, b) => Number(a["ZAVAZ__Sequence__c"]) - Number(b["ZAVAZ__Sequence__c"]));
  const criteria: string[] = [];
  for (const [at, field] of fields.filter((each) => each["ZAVAZ__Operator__c"]).entries()) {
    const place = (Number(field["ZAVAZ__Sequence__c"]) || at + 1) - 1;
    criteria[place] = joined([criteria[place] ?? [], criterionOf(field, call)].flat())!;
  }
  const shown = used("Result");
  const conditions = [
    lookFor(asked("KeyWord"), asked("SEARCH_OPERATOR"), used("Search").map(placeOf)),
    joined(criteria, String(searched["ZAVAZ__Parent_Object_Criteria__c"] ?? "")),
  ];
  const order = used("OrderBy").map((each) => {
    return `${pathOf(each)} ${each["ZAVAZ__Sort_Order__c"] === "Ascending" ? "ASC" : "DESC"}`;
  });
  const where = joined(conditions.filter((condition) => condition !== undefined));
  const found = runQuery(
    crm,
    [
      `SELECT ${[...shown.map(pathOf), ...shown.map(ownerPathOf)].join(", ")} FROM ${object.name}`,
      where && `WHERE ${where}`,
      order.length > 0 && `ORDER BY ${order.join(", ")}`,
      `LIMIT ${Number(asked("RecordLimit")) || 25}`,
    ]
      .filter(Boolean)
      .join(" "),
  );
  return {
    valueMap: found.records.map((record) => ({
      value: record.Id,
      valueMap: shown.map((field, at): Entry => {
        const path = found.fields[at]!;
        const value = String(path.read(record) ?? "");
        const owner = found.fields[shown.length + at]!.read(record);
        const isNamed = field["ZAVAZ__Field_Name__c"] === object.nameField || owner !== record.Id;
        return {
          key: String(field["ZAVAZ__Field_Name__c"]),
          value: path.field.type === "datetime" && value ? syncTime(value) : value,
          valueMap: [{ value: isNamed && owner ? String(owner) : "NotApplicable" }],
        };
      }),
    })),
  };
};

/** The field that a configured row names; undefined if the org no longer has it. */
function describedBy(row: CrmRecord): Field | undefined {
  return findObject(String(row["ZAVAZ__Object_Name2__c"]))?.field(String(row["ZAVAZ__Field_Name__c"]));
}

/** The field that a configured row shows: the name of the record that it refers to, or a field of another record. */
function placeOf(row: CrmRecord): Place {
  const field = describedBy(row)!;
  const way = row["ZAVAZ__Lookup_Field_API_Name__c"];
  const isNamed = (row["ZAVAZ__Display_Type__c"] || field.type.toUpperCase()) === "REFERENCE";
  const other = isNamed && findObject(String(row["ZAVAZ__Object_Name__c"] || field.referenceTo.at(-1)));
  const names = other ? [way, field.relationshipName, other.nameField] : [way, field.name];
  return { path: names.filter(Boolean).join("."), field: other ? other.field(other.nameField)! : field };
}

function pathOf(row: CrmRecord): string {
  return placeOf(row).path;
}

/** The path to the id of the record that holds the shown text, or of the record that leads to it. */
function ownerPathOf(row: CrmRecord): string {
  const way = row["ZAVAZ__Lookup_Field_API_Name__c"];
  return way ? `${way}.Id` : [...pathOf(row).split(".").slice(0, -1), "Id"].join(".");
}

/** References are compared by the names of their records, but the technician and their van by id. */
function criterionOf(field: CrmRecord, { crm }: Call): string {
  const owner = findObject(String(field["ZAVAZ__Object_Name2__c"]))!;
  const operand = String(field["ZAVAZ__Operand__c"] ?? "");
  const ids = new Map([
    ["klor.currentuser", crm.user.Id],
    ["klor.currentuserid", crm.user.Id],
    ["klor.usertrunk", stockOf(crm)?.Id ?? ""],
  ]);
  const id = ids.get(operand.toLowerCase());
  const name = String(field["ZAVAZ__Field_Name__c"]);
  const path = id === undefined ? pathOf({ ...field, ZAVAZ__Lookup_Field_API_Name__c: null }) : name;
  return criterion(path, owner.field(name)!, String(field["ZAVAZ__Operator__c"]), id ?? wordOf(operand));
}

/** Turns a configured value into the query language, which also has words for days. */
function wordOf(operand: string): string {
  const word = operand.replace(/^klor\./i, "").toUpperCase();
  if (word === "NOW") return new Date(clock()).toISOString();
  return ["YESTERDAY", "TODAY", "TOMORROW"].includes(word) ? word : operand;
}
