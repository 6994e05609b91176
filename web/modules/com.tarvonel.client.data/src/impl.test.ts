/*
 * Checks the in-memory records and field sets without a data layer or server. One field set named
 * "Order" is registered before the tests run, and a small subclass of the record attaches it
 * during construction, so fields can be used as soon as a record exists. The record tests start
 * from a fresh record built on the same row. Changes are reported through timer jobs, so listeners
 * hear nothing until the fake timers are run.
 */
import { beforeAll, beforeEach, describe, expect, it, vi } from "vitest";
import "#lib/framework";
import { KLOR } from "#lib/utils";
import { DataRecord, FieldSet, type Row } from "./impl.ts";

/** Loads its fields as the data layer does for a table that it already knows. */
class WorkOrder extends DataRecord {
  protected override __loadFieldSet(): void {
    // Runs inside the base constructor, so the set must be registered before the first record is
    // created.
    this._useFieldSet(FieldSet.fieldSets["Order"]!);
  }

  named(name: string): this {
    this.__setDisplayValue("Company", name);
    return this;
  }
}

beforeAll(() => {
  KLOR.OrgNamespace = "ZAVAZ";
  // The constructor registers the set under its table name, so the instance needn't be kept.
  new FieldSet(
    [
      { name: "Id", type: "id" },
      { name: "Name", type: "string", nameField: true, sortable: true, label: null },
      { name: "ZAVAZ__Company__c", type: "reference", label: "Account" },
      { name: "ZAVAZ__Status__c", type: "picklist", label: "Status" },
      { name: "ZAVAZ__Urgent__c", type: "boolean", label: "Urgent" },
      { name: "ZAVAZ__Due__c", type: "date", label: "Due" },
    ],
    "Order",
  );
});

/**
 * Shared by the tests: the record copies these values, so changing a record leaves the row as it
 * is. The due date is left out on purpose to cover a field without a value.
 */
const row: Row = {
  Id: "a0W1",
  Name: "WO-1",
  ZAVAZ__Company__c: "0011",
  ZAVAZ__Status__c: "Open",
  ZAVAZ__Urgent__c: false,
};

it.each(["Company", "ZAVAZ__Company", "Company__c", "Account", "ZAVAZ__Company__c"])("finds a field by %s", (name) => {
  expect(FieldSet.fieldSets["Order"]!.getField(name)?.name).toBe("ZAVAZ__Company__c");
});

it("finds no field that isn't there", () => {
  expect(FieldSet.fieldSets["Order"]!.getField("constructor")).toBeUndefined();
});

describe("a record", () => {
  let order: WorkOrder;

  beforeEach(() => {
    vi.useFakeTimers();
    order = new WorkOrder(row, "Order").named("Northwind");
    // Vitest runs the returned function after each test.
    return () => void vi.useRealTimers();
  });

  it("forgets whose name it showed when the reference changes, and shows a new choice", () => {
    expect([order.getDisplayValue("Company"), order.getNameValue()]).toEqual(["Northwind", "WO-1"]);
    order.setValue("Company", "0012");
    order.setValue("Status", "Closed");
    expect([order.getDisplayValue("Company"), order.getDisplayValue("Status")]).toEqual([undefined, "Closed"]);
    expect(() => order.getValue("Nowhere")).toThrow("Order has no field Nowhere");
  });

  it("tells listeners once after a burst of changes", () => {
    const [status, all, removed] = [vi.fn(), vi.fn(), vi.fn()];
    order.addListener("Status", status);
    order.removeListener(order.addListener(null, removed));
    // The status is already "Open", so this returns early and schedules nothing.
    order.setValue("Status", "Open");
    order.setValue("Status", "Closed");
    order.setValue("Status", "Canceled");
    order.setValue("Urgent", true);
    // Added after the changes but still told, because listeners are looked up when the job runs.
    // It hears only the last change, Urgent, since the whole record shares one job.
    order.addListener(undefined, all);
    expect(status).not.toHaveBeenCalled();
    vi.runAllTimers();
    expect(status.mock.calls.map(([field, value]) => [field.name, value])).toEqual([["ZAVAZ__Status__c", "Canceled"]]);
    expect(all.mock.calls.map(([field, value]) => [field.name, value])).toEqual([["ZAVAZ__Urgent__c", true]]);
    expect(removed).not.toHaveBeenCalled();
  });

  it("without an id yet does not keep another one's changes from being heard", () => {
    const heard = [new WorkOrder({}, "Order"), new WorkOrder({}, "Order")].map((line) => {
      const listener = vi.fn();
      line.addListener("Status", listener);
      line.setValue("Status", "Open");
      return listener;
    });
    vi.runAllTimers();
    for (const listener of heard) expect(listener).toHaveBeenCalledOnce();
  });

  it("becomes plain data with its lines, and leaves its own lines as they are", () => {
    const line = new WorkOrder({ Id: "a0L1" }, "Order");
    order.details = { parts: { lines: [line, { Id: "plain" }] } };
    // No field is called "scratch", so it is dropped, while "sourceRecordId" is copied by name.
    Object.assign(order, { scratch: 1, sourceRecordId: "a0W0" });
    const plain = JSON.parse(JSON.stringify(order));
    expect(plain).toEqual({
      ...row,
      attributes: { type: "Order" },
      sourceRecordId: "a0W0",
      details: { parts: { lines: [{ Id: "a0L1", attributes: { type: "Order" } }, { Id: "plain" }] } },
    });
    expect(order.details["parts"]!.lines[0]).toBe(line);
  });

  it("wraps values for pages and gives them back", () => {
    order.messupData();
    expect(order["ZAVAZ__Status__c"]).toEqual({
      fieldvalue: { key: "Open", value: "Open" },
      fieldapiname: "ZAVAZ__Status__c",
    });
    // Falsy values are skipped before the type is checked, so false stays unwrapped.
    expect(order["ZAVAZ__Urgent__c"]).toBe(false);
    order["ZAVAZ__Due__c"] = { fieldvalue: null, fieldapiname: "ZAVAZ__Due__c" };
    // toEqual treats an undefined member like an absent one, but a null here would fail.
    expect(order.getRawValues()).toEqual({ ...row, ZAVAZ__Due__c: undefined });
    // Without a table name, the constructor takes it from the source record's attributes.
    expect(new WorkOrder(order).getTableName()).toBe("Order");
    expect(String(order)).toBe("Record ( Order:a0W1)");
  });
});
