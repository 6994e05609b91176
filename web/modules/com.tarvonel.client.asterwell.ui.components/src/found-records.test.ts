/*
 * Runs the renderers that foundRecordsOf gives its columns on sample values, then checks which
 * columns and search fields remain if a wanted field is unknown. The first test replaces the
 * service that describes objects, so its results depend only on the fields listed in its cases.
 */
import { expect, it, vi } from "vitest";
import "#lib/core";
import { DatetimeUtil } from "#lib/datetimeutils";
import { KLOR } from "#lib/utils";
import { adoptNumberFormat } from "#toolkit/fields/number-format";
import { foundRecordsOf } from "./found-records.ts";

it("shows what the org has found in the technician's words, and by his clock", async () => {
  // In January, Berlin is one hour ahead of UTC: 23:30 on the 5th is shown as 00:30 on the 6th,
  // while the plain date stays on the 5th.
  DatetimeUtil.setTimezone("Europe/Berlin");
  DatetimeUtil.setDateFormat("DD.MM.YYYY");
  adoptNumberFormat({ DecimalSeparator: "," });
  const picklistValues = ["Installed", "Heating", "Cooling"].map((value) => ({ value, label: `the ${value}` }));
  const cases = [
    ["picklist", "Installed", "the Installed"],
    ["picklist", "Gone since", "Gone since"],
    ["multipicklist", "Heating;Cooling", "the Heating;the Cooling"],
    ["datetime", "2026-01-05T23:30:00.000+0000", "06.01.2026 00:30"],
    ["date", "2026-01-05", "05.01.2026"],
    ["string", "Installed", "Installed"],
    ["percent", 12.5, "12,5"],
    ["picklist", null, null],
    ["boolean", true, "YES"],
    ["boolean", "false", "NO"],
  ] as const;
  // Names run from Field0 to Field9, because fields with equal names would end up as one column,
  // and the later columns would no longer match their cases.
  const fields = cases.map(([type], at) => ({ name: `Field${at}`, type, picklistValues }));
  vi.spyOn(KLOR.getClient(), "getServiceInstance").mockReturnValue({
    getSObjectInfo: async () => ({ fields }),
  } as never);
  const { columns } = await foundRecordsOf("Machine__c", fields, []);
  const shown = columns.map(({ renderer }, at) =>
    renderer!(cases[at]![1], undefined as never, undefined, undefined, columns[at]!),
  );
  expect(shown).toEqual(cases.map(([, , expected]) => expected));
});

it("shows and searches names where the technician may see none of the office's fields", async () => {
  const { columns, searchFields } = await foundRecordsOf(
    "Machine__c",
    [{ name: "Secret__c" }],
    [{ name: "Secret__c" }],
  );
  // With no usable field left, both lists fall back to the name.
  expect([columns.map(({ dataIndex }) => dataIndex), searchFields]).toEqual([["Name"], ["Name"]]);
});
