/*
 * Asks GetLookupData for records through a simulated device and org. The helper `find` poses each
 * question with the same field descriptions, so the cases differ only in object, fields and text.
 * The connection is cut last, since the earlier searches need it.
 */
import { expect, it } from "vitest";
import { ask } from "#modules/com.tarvonel.client.mvc/src/testing/ask";
import { startDevice } from "#modules/com.tarvonel.client.sync/src/testing/start-device";
import { GetLookupData } from "./get-lookup-data.ts";

const { device } = await startDevice();

it("finds records that only the org has, by what stands in them and by whom they refer to", async () => {
  // An apostrophe ends a string in SOQL and an ampersand separates parameters in a URL, so this
  // name is found only if both are escaped on the way.
  await device.technician.post("/services/data/v35.0/sobjects/Contact", { LastName: "O'Neil 50% & Sons" });
  const find = async (objectName: string, fields: string[], text: string) => {
    const fieldsDescribe = {
      AccountId: { name: "AccountId", type: "reference", relationshipName: "Account" },
      ZAVAZ__Case__c: {
        name: "ZAVAZ__Case__c",
        type: "reference",
        relationshipName: "ZAVAZ__Case__r",
        referenceTo: ["Case"],
      },
      OwnerId: { name: "OwnerId", type: "reference", relationshipName: null }, // the technician may not see users
      Birthdate: { name: "Birthdate", type: "date" },
    };
    // The leading Id is returned but not searched, so `["Id"]` alone leaves no search fields.
    return ask(GetLookupData, { objectName, fields, searchFields: fields.slice(1), fieldsDescribe, text });
  };
  expect(await find("Contact", ["Id", "Name"], "'Neil 50% &")).toMatchObject([{ Name: "O'Neil 50% & Sons" }]);
  expect(await find("Contact", ["Id", "Name", "AccountId"], "dairy")).toContainEqual(
    expect.objectContaining({ Name: "Anna Brandt", AccountId: "Northfield Dairy" }),
  );
  const orders = await find("ZAVAZ__Service_Order__c", ["Id", "ZAVAZ__Case__c"], "00001031");
  // cases have a number instead of a name
  expect(orders).toContainEqual(expect.objectContaining({ ZAVAZ__Case__c: "00001031" }));
  expect(await find("Contact", ["Id", "Birthdate"], "Anna")).toHaveLength(1); // a date can't contain a name
  // Without a relationship name the owner's name can't be queried, yet the search by the contact's
  // own name must still work.
  expect(await find("Contact", ["Id", "Name", "OwnerId"], "Anna Brandt")).toHaveLength(1);
  expect(await find("Contact", ["Id"], "Anna")).toHaveLength(1); // none of the visible fields can be searched
  device.isConnected = false;
  // A lost connection gives an empty list, not a rejected promise.
  expect(await find("Product2", ["Id", "Name"], "")).toEqual([]);
});
