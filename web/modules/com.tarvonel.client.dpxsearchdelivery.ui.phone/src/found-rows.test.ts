/*
 * Checks the path from a search definition and raw answers to the rows of a phone's list. Four
 * objects share the label "Visits" but differ in their field types, so one run covers numbered
 * headings, the formatting of values, and the name of a record whose first fields are empty. The
 * time zone and number format are set first because the expected texts depend on them.
 */
import { expect, it } from "vitest";
import "#lib/framework";
import { DatetimeUtil } from "#lib/datetimeutils";
import { packageFields } from "#lib/utils";
import { DPXSearchMetaModel } from "#modules/com.tarvonel.client.dpxsearchdelivery/src/engine";
import { adoptNumberFormat } from "#toolkit/fields/number-format";
import { foundRows } from "./found-rows.ts";

/**
 * Each type becomes one field, named by its position: object("b", "DOUBLE", "PICKLIST") gets
 * field0 and field1, with the ids "b 0" and "b 1".
 */
const object = (Id: string, ...types: string[]) => ({
  objectDetails: { Id, ...packageFields({ Target_Object_Name__c: "Visit" }) },
  objectLable: "Visits",
  fieldsLable: [],
  fields: types.map((type, at) => ({
    Id: `${Id} ${at}`,
    ...packageFields({
      Field_Name__c: `field${at}`,
      Display_Type__c: type,
      Object_Name2__c: "Visit",
      Sequence__c: at,
    }),
    fldDescribe: { picklistValues: type === "PICKLIST" ? { value: "Open", label: "Offen" } : [] }, // a lone choice has no list
  })),
});

it("puts what was found under a heading for each object, also where two have the same name", () => {
  DatetimeUtil.setTimezoneOffset("-07:00"); // where a date that is taken for a time becomes the day before
  adoptNumberFormat({ DecimalSeparator: ",", ThousandSeparator: "." }); // where 1.125 is more than a thousand
  const searchDetails = [
    object("a", "STRING", "DATE"),
    object("b", "DOUBLE", "PICKLIST"),
    object("c", "STRING", "BOOLEAN"),
    object("d", "STRING", "STRING", "STRING"),
  ];
  const definition = { lstSearchInfo: [{ searchDef: { Id: "search" }, searchDetails }], stringMap: [] };
  const objects = new DPXSearchMetaModel(undefined as never, definition as never).searchInfo[0]!.searchDetails;
  // Values are paired with the object's fields by position, and the object's id ties the answer to
  // its heading.
  const result = (at: number, ...values: string[]) => ({
    MapStringMap: [
      {
        id: `record ${at}`,
        valueMap: objects[at]!.fields.map((field, index) => ({ key: field.getFullFieldName(), value: values[index] })),
      },
    ],
    stringMap: [{ key: "SEARCH_OBJECT_ID", value: objects[at]!.detailObjectId }],
    totalCount: 1,
  });
  const found = [
    result(0, "First", "2026-06-16"),
    result(1, "1.125", "Open;Waiting"),
    result(2, "Pump", "false"),
    result(3, "", "", "SN 4711"), // nobody would tap an empty row
  ];
  const rows = found.flatMap((answer) => foundRows(objects, answer));
  // Headings count the earlier objects of the same label: the first has none and stays "Visits",
  // the second has one and becomes "Visits (1)". In "Open;Waiting" only Open has a label, so
  // Waiting stays as it is. Record 3 has two empty leading fields, so its third value becomes the
  // name.
  expect(rows).toMatchObject([
    { Id: "record 0", name: "First", description: expect.stringMatching(/16/), searchName: "Visits", index: 0 },
    { Id: "record 1", name: "1,125", description: "Offen;Waiting", searchName: "Visits (1)", index: 1 },
    { Id: "record 2", name: "Pump", description: "NO", searchName: "Visits (2)", index: 2 },
    { Id: "record 3", name: "SN 4711", description: "", searchName: "Visits (3)", index: 3 },
  ]);
});
