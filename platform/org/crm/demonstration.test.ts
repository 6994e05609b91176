/*
 * Fills empty in-memory records with the demonstration and checks what comes out: that the data
 * agree with each other, and that relative dates land on the right moments.
 */
import { expect, it } from "vitest";
import { fillWithDemonstration } from "#org/crm/demonstration";
import { objects } from "#org/crm/objects";
import { Records } from "#org/crm/records";

it("holds together: references lead to records, and lists offer what records hold", () => {
  const records = new Records();
  // Scale 2 also makes the extra records of the series, so that their filled-in references are
  // checked too.
  fillWithDemonstration({ records, contents: new Map() }, { scale: 2 });
  const faults: string[] = [];
  for (const { name, fields } of objects.values()) {
    for (const record of records.of(name).all()) {
      for (const { name: field, type, picklistValues } of fields) {
        const value = record[field];
        if (typeof value !== "string") continue;
        const isFault =
          type === "reference"
            ? !records.find(value)
            : type === "picklist" && !picklistValues.some((choice) => choice.value === value);
        if (isFault) faults.push(`${record.Id} ${field}: ${value}`);
      }
    }
  }
  expect(faults).toEqual([]);
});

it("counts its days from the reset, by the technicians' clocks", () => {
  const records = new Records();
  // 00:30 on the day when summer time begins in Germany
  fillWithDemonstration({ records, contents: new Map() }, { now: Date.parse("2026-03-28T23:30:00Z") });
  // Work at 08:00 in Germany is 06:00 UTC, since summer time has begun by then, while noon of the
  // day before was still 11:00 UTC.
  expect(records.find("00U000000000001EAA")).toMatchObject({
    StartDateTime: "2026-03-29T06:00:00.000+0000",
    DurationInMinutes: 90,
    LastModifiedDate: "2026-03-28T11:00:00.000+0000",
  });
  expect(records.find("00U000000000006EAA")).toMatchObject({ StartDateTime: "2026-03-30T00:00:00.000+0000" });
});
