/*
 * Checks what a new line holds once it has been filled from the header, the user and the section's
 * mapping. Both tests go through add, which opens an order, binds two header fields, sends one
 * line through addNewDetailRecords and reads it back from the raw data. The mapping is a prepared
 * answer to a request, so a test decides what the section prescribes. Results are compared as
 * pairs of key and value.
 */
import { expect, it } from "vitest";
import { AbstractApplication } from "#lib/api";
import { DatetimeUtil } from "#lib/datetimeutils";
import type { MappedInfo } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import type { TransactionRecord } from "#modules/com.tarvonel.client.offline.sal.model/src/impl";
import { LINE, openOrder } from "../../testing/order-page.ts";
import { pairOf } from "../values.ts";

/**
 * The type decides what is stored: Account and Note both copy Company, but the reference keeps
 * Acme's id as its key, while the string has "Acme" in both places.
 */
const LINE_TYPES = {
  RecordTypeId: "reference",
  Account: "reference",
  ZAVAZ__Product__c: "reference",
  From: "reference",
  Billable: "boolean",
  Start: "datetime",
  End: "datetime",
  Due: "datetime",
  Price: "currency",
  Note: "string",
  Name: "string",
};
const ACME = { key: "001000000000001", value: "Acme" };

/** Adds a line to an order for Acme whose name and contact are being changed. Returns the line as a save finds it. */
async function add(line: TransactionRecord, mapped: Partial<MappedInfo>): Promise<TransactionRecord> {
  const { page, model, data, path } = await openOrder({
    types: { [LINE]: LINE_TYPES },
    header: { Id: "a0W", Name: "Old name", Company: { fieldapiname: "Company", fieldvalue: ACME }, Contact: "Al" },
    answers: {
      "DPXDELIVERY.GET_RECORD_TYPES": [{ recordTypeId: "012", name: "Verbrauch", fixedName: "Usage" }],
      "DPXDELIVERY.GET_DETAIL_MAPPEDINFO": { mappedValues: [], mappedLiterals: [], ...mapped },
    },
  });
  model.setData(data);
  // The data still says "Al" and "Old name"; only these getters know the new input. They must be
  // bound before the line is added, since it copies header values while it is filled.
  for (const [field, typed] of Object.entries({ Contact: "Bo", Name: "WO-1" })) {
    model.createBinding(
      field,
      () => {},
      () => typed,
    );
  }
  const [, alias = ""] = path.split(".");
  // Names the field by which the lines refer to the order. Without it the line would have no
  // parent field for the mapping to leave alone.
  page.getRawPageMetaData().response.stringMap.push({ key: alias, value: "ZAVAZ__Service_Order__c" });
  // Filling waits for a request, so the line is read only after the callback.
  await new Promise<void>((isAdded) => data.addNewDetailRecords([{ sobjectinfo: line }], alias, isAdded));
  return data.getRawValues().details![alias]!.lines[0]!;
}

const pair = (key: string, value = key) => ({ key, value });
const wrapped = (key: string, value = key) => ({ fieldvalue: pair(key, value) });

it("gives new lines what the open page knows", async () => {
  const UserTrunkDetail = { Id: "a1S000000000001", Name: "Van 1" };
  AbstractApplication.currentApp = Object.assign(new AbstractApplication(), {
    getUserInfo: () => ({ UserTrunkDetail }),
    setApplicationStateHandler() {},
    setApplicationErrorHandler() {},
  });
  DatetimeUtil.setTimezoneOffset("+05:00");
  const midnight = `${DatetimeUtil.getCurrentDatetime("YYYY-MM-DD")} 00:00:00`;
  // At +05:00, local midnight is 19:00 UTC on the day before. That is the moment KLOR.TODAY must
  // give a date-time field.
  const start = DatetimeUtil.manipulateDatetime(midnight, "hours", -5);
  // End is listed before Start, which it copies, so this fails unless copies from the line itself
  // come last. "Missing" isn't in the line, and the mapping leaves empty fields empty.
  const line = await add(
    {
      __new: true,
      RecordTypeId: wrapped("", "Usage"),
      ZAVAZ__Product__c: "01t000000000001",
      Billable: wrapped("false"),
      Due: wrapped("2026-12-30 19:00:00"),
      Price: 12.35,
    } as never,
    {
      mappedValues: [
        { key: "RecordTypeId", value: "Usage" },
        { key: "ZAVAZ__Product__c", value: "Pump" },
        { key: "Billable", value: "true" },
        { key: "Due", value: "2026-12-31" },
        { key: "Price", value: "12.345" }, // more decimals than the field has
        { key: "Missing", value: "x" },
      ],
      mappedLiterals: [
        { key: "End", value: "KLOR.CURRENTRECORD.Start" },
        { key: "Start", value: "KLOR.TODAY" },
        { key: "Account", value: "KLOR.CURRENTRECORDHEADER.Company" },
        { key: "Note", value: "KLOR.CURRENTRECORDHEADER.Company" },
        { key: "Name", value: "KLOR.CURRENTRECORDHEADER.Contact" },
        { key: "From", value: "KLOR.USERTRUNK" },
        { key: "ZAVAZ__Service_Order__c", value: "KLOR.CURRENTRECORDHEADER.Contact" }, // the line is one of this order
      ],
    },
  );
  const pairs = Object.entries(line).flatMap(([name, value]) => (name === "__new" ? [] : [[name, pairOf(value)]]));
  // A surplus field would fail here too. Due keeps its moment, which is midnight of 2026-12-31 at
  // +05:00.
  expect(Object.fromEntries(pairs)).toEqual({
    RecordTypeId: pair("012", "Verbrauch"),
    ZAVAZ__Product__c: pair("01t000000000001", "Pump"),
    Billable: pair("true"),
    Due: pair("2026-12-30 19:00:00"),
    Price: { key: 12.35, value: 12.35 },
    Start: pair(start),
    End: pair(start),
    Account: ACME,
    Note: pair("Acme"),
    Name: pair("Bo"),
    From: pair("a1S000000000001", "Van 1"),
    ZAVAZ__Service_Order__c: pair("a0W", "WO-1"),
  });
});

it("leaves the records alone for which lines were added", async () => {
  // Without __new the line counts as made from a chosen record, so the mapping must not rename its
  // product to "Pump".
  const line = { ZAVAZ__Product__c: wrapped("01t2", "Filter") } as never;
  const mappedValues = [{ key: "ZAVAZ__Product__c", value: "Pump" }];
  expect(pairOf((await add(line, { mappedValues }))["ZAVAZ__Product__c"])).toEqual(pair("01t2", "Filter"));
});
