/*
 * Checks how one chosen record fills the fields of another through a mapping with many kinds of
 * rows. Fields with a binding receive plain values through their setter, the others reach the
 * store callback as pairs of key and value. The two maps keep these ways apart, so the test also
 * shows which way each field took.
 */
import { expect, it } from "vitest";
import "#lib/framework";
import { AbstractApplication } from "#lib/api";
import { DatetimeUtil } from "#lib/datetimeutils";
import { KLOR } from "#lib/utils";
import type { PageLayoutDocument } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import { DPXFieldMappingModel, type MappedField } from "./field-mapping.ts";

/**
 * Each row is one rule: Source is tried first and Other when that has no value, while Fixed is a
 * literal that needs no source. The referredName is the text to show for a fixed id.
 */
const ROWS = [
  { Target: "City", Source: "BillingCity", Other: "ShippingCity" },
  { Target: "Kind", Source: "Family" },
  { Target: "Price", Source: "List_Price", Other: "Standard_Price" },
  { Target: "Cost", Source: "Unit_Cost" },
  { Target: "Contact", Source: "Owner", Other: "Agent" },
  { Target: "Caller", Source: "Hidden", Other: "Agent" },
  { Target: "Product", Source: "Id" },
  { Target: "Status", Fixed: "Open" },
  { Target: "Site", Fixed: "a0S000000000001", referredName: "Van 1" },
  { Target: "Helper", Fixed: "Anna Brandt" },
  { Target: "Day", Fixed: "Today" },
  { Target: "Due", Source: "Closed" },
  { Target: "Start", Fixed: "Today" },
  { Target: "Visit", Source: "Delivered" },
  { Target: "Weight", Source: "Family" },
  { Target: "Length", Fixed: " " },
  { Target: "Promised", Fixed: "24/12/2026" },
  { Target: "Billable", Fixed: "Yes" },
  { Target: "Author", Fixed: "KLOR.CURRENTUSER" },
];

const layout = {
  page: {
    lstObjectMapInfo: [
      {
        mapId: "M1",
        objectMap: {
          fields: ROWS.map(({ Target, Source, Other, Fixed, referredName }) => ({
            referredName,
            fieldMapRecord: {
              ZAVAZ__Target_Field_Name__c: Target,
              ZAVAZ__Source_Field_Name__c: Source ?? null,
              ZAVAZ__Preference_2__c: Other,
              ZAVAZ__Display_Value__c: Fixed,
            },
          })),
        },
      },
    ],
  },
} as unknown as PageLayoutDocument;

it("fills fields from a chosen record, as editors and records take them", () => {
  // The same prefix as in the layout's field names below the map records.
  KLOR.OrgNamespace = "ZAVAZ";
  const getUserInfo = () => ({ UserId: "005", UserName: "Erik Lund" });
  AbstractApplication.currentApp = Object.assign(new AbstractApplication(), { getUserInfo });
  // A fixed offset makes the day shifts predictable: 21:30 on the 23rd in UTC is 02:30 on the 24th
  // here, so Due becomes the 24th. The other way, midnight on the 24th is stored for Visit as
  // 19:00 on the 23rd.
  DatetimeUtil.setTimezoneOffset("+05:00");
  const mappings = new DPXFieldMappingModel(layout);
  const shown = new Map<string, unknown>();
  const stored = new Map<string, unknown>();
  const binding = (name: string, rank: number) => ({ rank, setValue: (value: unknown) => void shown.set(name, value) });
  const types = {
    Contact: "reference",
    Caller: "reference",
    Site: "reference",
    Helper: "reference",
    Product: "reference",
    Kind: "picklist",
    Day: "date",
    Due: "date",
    Start: "datetime",
    Visit: "datetime",
    Weight: "double",
    Length: "double",
    Promised: "date",
    Billable: "boolean",
  };
  // The empty BillingCity and Owner give way to their second choices, and so does Hidden, which
  // the record lacks. A List_Price of 0 is a value, so the 5 beside it isn't used.
  const chosen = {
    Id: "01t000000000001",
    Id__key: { key: "01t000000000001", value: "Pump P-1" },
    Closed: "2026-12-23 21:30:00",
    Delivered: "2026-12-24",
    BillingCity: "",
    ShippingCity: "Oslo",
    Family: "Pumpe",
    Family__m: "Pump",
    List_Price: 0,
    Standard_Price: 5,
    Unit_Cost: 1.005,
    Owner: "",
    Owner__key: { key: "", value: "" },
    Agent: "Bo",
    Agent__key: { key: "003000000000001", value: "Bo" },
  };
  // City stands first here and in the rows but has the higher rank, so finding Contact first in
  // the result proves that the rank decides the order.
  const bindings = { City: binding("City", 2), Contact: binding("Contact", 1) };
  // Cost tests the rounding: 1.005 is held as slightly less in binary, so multiplying by 100 and
  // rounding would give 1 instead of 1.01.
  const decimalsOf = (name: string) => (["Cost", "Length"].includes(name) ? 2 : undefined);
  const store = ({ name, pair }: MappedField) => void stored.set(name, pair);
  mappings.fill({ bindings, types, decimalsOf, store }, "M1", chosen);

  const day = DatetimeUtil.getCurrentDatetime("YYYY-MM-DD");
  const same = (value: unknown) => ({ key: value, value });
  const leadersFirst = [
    ["Contact", { key: "003000000000001", value: "Bo" }],
    ["City", "Oslo"],
  ];
  // Compared as a list, because equality of maps would ignore the order.
  expect([...shown]).toEqual(leadersFirst);
  // Text that doesn't fit the target's type ends up empty, as with Pumpe for a number or
  // 24/12/2026 for a date. Kind takes the text from Family__m rather than the one in Family.
  expect(Object.fromEntries(stored)).toEqual({
    Kind: same("Pump"),
    Price: same(0),
    Cost: same(1.01), // as the server rounds it
    Caller: { key: "003000000000001", value: "Bo" },
    Product: { key: "01t000000000001", value: "Pump P-1" },
    Status: same("Open"),
    Site: { key: "a0S000000000001", value: "Van 1" },
    Helper: same(""), // the server would refuse the record
    Day: same(day),
    Due: same("2026-12-24"),
    Start: same(DatetimeUtil.manipulateDatetime(`${day} 00:00:00`, "hours", -5)),
    Visit: same("2026-12-23 19:00:00"),
    Weight: same(""),
    Length: same(""), // and not 0
    Promised: same(""),
    Billable: same("true"),
    Author: same("Erik Lund"),
  });
  // Source and second choice follow each other row by row. Names used twice, such as Agent and
  // Family, stay twice, and rows with a fixed value add nothing.
  expect(mappings.getFieldList("M1")).toEqual([
    "BillingCity",
    "ShippingCity",
    "Family",
    "List_Price",
    "Standard_Price",
    "Unit_Cost",
    "Owner",
    "Agent",
    "Hidden",
    "Agent",
    "Id",
    "Closed",
    "Delivered",
    "Family",
  ]);
});
