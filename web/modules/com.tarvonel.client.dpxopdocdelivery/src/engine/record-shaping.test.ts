/*
 * Checks record shaping from end to end on two stored lines that share one product. Made-up object
 * descriptions go through `describeFields`, and its result for `Line` goes into `shapeRecords`
 * with the template's fields and the special times. One comparison of whole records then covers
 * related records, picklist labels, unreadable fields, stored numbers and booleans, and dates.
 */
import { expect, it } from "vitest";
import "#lib/framework";
import { DatetimeUtil } from "#lib/datetimeutils";
import type { ObjectDescribe } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { describeFields } from "./field-descriptions.ts";
import { shapeRecords } from "./record-shaping.ts";

/**
 * `rest` is spread last, so a caller can override any default, such as `accessible` or `dataType`.
 */
const field = (name: string, rest: object = {}) => ({
  name,
  label: name,
  accessible: true,
  dataType: "string",
  ...rest,
});
/**
 * There is no entry for "C", so a stored "B;C" must fall back to the value itself for that part:
 * "Beta; C".
 */
const kinds = {
  dataType: "multipicklist",
  picklistValues: [
    { value: "A", label: "Alpha" },
    { value: "B", label: "Beta" },
  ],
};
/**
 * `Unknown`, `Team` and `Contract` are referred to but have no entry here. `Product` lists `User`
 * before itself, so the expected values hold only if the description comes from the right object.
 */
const objects: [string, Partial<ObjectDescribe>][] = Object.entries({
  Line: [
    field("Id"),
    field("Kinds", kinds),
    field("Product", { dataType: "reference", referenceTo: ["Unknown", "User", "Product"] }),
    field("Spare", { dataType: "reference", referenceTo: ["Product"] }),
    field("Team", { dataType: "reference", referenceTo: ["Team"] }), // an object that the device doesn't have
    field("Secret", { accessible: false }),
    field("Due", { dataType: "date" }),
    field("Price", { dataType: "currency" }),
    field("Count", { dataType: "int" }),
    field("Agreed", { dataType: "boolean" }),
  ],
  Product: [
    field("Id"),
    field("Name"),
    field("Kinds", kinds),
    field("Cost", { accessible: false }),
    field("Owner", { dataType: "reference", referenceTo: ["User"] }),
    field("Contract", { dataType: "reference", referenceTo: ["Contract"] }),
  ],
  User: [field("Id"), field("Name")],
}).map(([name, fields]) => [name, { fields } as Partial<ObjectDescribe>]);

it("lets templates reach related records and labels, of many lines with one product as of one, and no more than people may read", () => {
  const product = {
    Id: "01t",
    Name: "Pump",
    Kinds: "B;C",
    Cost: 5,
    Owner: "005",
    Owner__r: { Id: "005", Name: "Erik" },
    Contract: "800",
    Contract__r: { Id: "800", Ends: "2026-12-31 23:30:00" },
  };
  const line = {
    Product: "01t",
    Product__r: product,
    Kinds: "A;B",
    Secret: "x",
    Due: "2026-06-16",
    Spare: null,
    Spare__r: {},
    Team: "a1T",
    Team__r: { Id: "a1T", Name: "North" },
    ...{ Price: "", Count: "12", Agreed: "false" }, // as they are stored
  };
  // The spread is shallow, so both lines hold the very same `product`. If shaping changed it in
  // place, the second line would start from `Kinds` that is already a pair.
  const Records = [
    { ...line, Id: "1" },
    { ...line, Id: "2" },
  ];
  const reference = { OBJ: "Line", FN: "Product", TYP: "reference", RLN: "Product__r", ROBJ: "Product" };
  // The entries for `Product` must all add to one copy of the related record; a fresh copy for
  // each would lose the earlier values.
  const fields = [
    { ...reference, RFN: "Owner", RTYP: "reference", RLN2: "Owner__r", ROBJ2: "User", RFN2: "Name", RTYP2: "string" },
    {
      ...{ ...reference, RFN: "Contract", RTYP: "reference", RLN2: "Contract__r", ROBJ2: "Contract" },
      ...{ RFN2: "Ends", RTYP2: "datetime" },
    },
    { ...reference, RFN: "Kinds", RTYP: "multipicklist" },
    { ...reference, FN: "Spare", RLN: "Spare__r", RFN: "Name", RTYP: "string" },
    { ...reference, FN: "Team", RLN: "Team__r", ROBJ: "Team", RFN: "Name", RTYP: "string" },
    { OBJ: "Line", FN: "Kinds", TYP: "multipicklist" },
  ];
  // Only the line with Id "2" has a special time, so its `Due` is formatted while the first keeps
  // the stored text.
  const SpecialFields = [{ Key: "2", Value: [{ Key: "Due", Info: "date" as const, Value: "2026-06-16" }] }];
  // Needed before shaping: 23:30 UTC on 31 December becomes 00:30 on 1 January, which shows that
  // the date moves along with the time.
  DatetimeUtil.setTimezoneOffset("+01:00");
  const descriptions = describeFields(new Map(objects)).get("Line")!;
  const shaped = shapeRecords(
    { alias: "LINES", objectName: "Line", isHeader: false, fields },
    { Key: "LINES", Records, SpecialFields, docTemplateDetailId: "" },
    descriptions,
    { date: "DD.MM.YYYY", time: "HH:mm" },
  );
  // Relations such as `Product__r` end up empty because no description names them.
  const expected = {
    ...{ aliasName: "LINES", Secret: "", Spare: null, Product__r: "", Spare__r: "" },
    ...{ Team: { Id: "a1T", Name: "North" }, Team__r: "" },
    ...{ Price: null, Count: 12, Agreed: false },
    Kinds: { value: "A;B", label: "Alpha; Beta" },
    Product: {
      Id: "01t",
      Name: "Pump",
      Kinds: { value: "B;C", label: "Beta; C" },
      Cost: "",
      Owner: "Erik",
      Owner__r: "",
      Contract: "01.01.2027 00:30",
      Contract__r: "",
    },
  };
  expect(shaped).toEqual([
    { ...expected, Id: "1", Due: "2026-06-16" },
    { ...expected, Id: "2", Due: "16.06.2026" },
  ]);
  // Descriptions must reach two references deep, from the line through its product to the owner's
  // name.
  expect(descriptions).toMatchObject({ Product: { Owner: { Name: { label: "Name" } } } });
});
