/*
 * Checks reads of metadata against a simulated device, whose request counters decide how many
 * reads succeed and when they fail. Describes, name fields and display texts are covered, with the
 * sharing of a read under way, the second try and the answers for unknown objects. The JavaScript
 * caches are emptied before a test, since a describe kept from an earlier one would be answered
 * without a request and the counters would prove nothing.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { KLOR } from "#lib/utils";
import { TestDevice } from "../testing/device.ts";
import { Cache, MetaData, OfflineRecord, SystemData } from "../utils.ts";
import { SetupNameFieldExtension } from "./meta-data/object-maps.ts";

let device: TestDevice;

beforeEach(async () => {
  device = await TestDevice.start();
  Cache.resetAllJSCaches();
});

afterEach(() => device.stop());

it("reads a describe once for all who ask, and hands out copies", async () => {
  device.requestsLeft = 1;
  const ask = () => MetaData.describeObject({ objectName: "Contact", sync: true });
  const [first, second] = await Promise.all([ask(), ask()]);
  // Both callers wait for the same deferred, so they share one object. What is handed out from the
  // cache later is a different one, which emptying `fields` here must not reach.
  expect(first).toBe(second);
  first.fields = [];
  let later: unknown;
  // With `sync`, a known describe calls back before `done` returns, so `later` can be checked
  // without waiting.
  ask().done(({ fields }) => {
    later = fields[0];
  });
  expect(later).toMatchObject({ name: "Id", accessible: true, dataType: "id" });
});

it("tries again after a failure", async () => {
  device.requestsLeft = 0;
  const ask = () => MetaData.describeObject({ objectName: "Contact" });
  await expect(ask()).rejects.toMatchObject({ data: { data: "The power is gone" } });
  device.requestsLeft = 1;
  expect(await ask()).toMatchObject({ name: "Contact" });
});

it("lets a record of an unknown object be used, without fields", async () => {
  const record = await new Promise<OfflineRecord>((resolve) =>
    new OfflineRecord({ Id: "1" }, "Nothing").onReady(resolve),
  );
  expect([record.getFieldType("Name"), record.toJSON()]).toEqual([null, { attributes: { type: "Nothing" } }]);
});

it("names records without a `Name` by the field that stands for it, or else by their ids", async () => {
  const fields = { Contract: ["Id", "ContractNumber"], Order: ["OrderNumber", "Name"], Membership: ["Id", "Status"] };
  const rows = Object.entries(fields).flatMap(([object_api_name, names]) =>
    names.map((api_name) => ({ object_api_name, api_name, name_field: String(api_name.endsWith("Number")) as "true" })),
  );
  device.fill("SFObjectField", rows);
  device.requestsLeft = 0; // for a moment
  const reading = new SetupNameFieldExtension().perform();
  device.requestsLeft = Number.POSITIVE_INFINITY;
  await reading;
  // Contract has no `Name`, so its marked field counts; Order has both, and `Name` wins.
  // Membership has neither and falls back to `Id`. Case comes from the fixed list, and Account,
  // which has no rows, gets the default.
  const names = ["Contract", "Order", "Membership", "Case", "Account"].map((object) => MetaData.getNameField(object));
  expect(names).toEqual(["ContractNumber", "Name", "Id", "CaseNumber", "Name"]);
});

it("reads the office's texts, also at the second try, and leaves out those that would leave buttons without a word", async () => {
  const tag = (tag_id: string, value: string) => ({ module_id: "IPAD", tag_id, value });
  device.fill("MobileDeviceTags", [tag("SAVE", "Uložit"), tag("CANCEL", "")]);
  const setData = vi.fn();
  const translations = { isEmpty: () => true, setData };
  const services = vi.spyOn(KLOR.getClient(), "getServiceInstance").mockReturnValue(translations as never);
  device.requestsBeforeFailure = 0;
  await new Promise((end) => SystemData.getDisplayTags({ onSuccess: end, onError: end }));
  // Restored before the check, so that a failing expectation doesn't leave the spy in place.
  services.mockRestore();
  expect(setData).toHaveBeenCalledWith([tag("SAVE", "Uložit")]);
});
