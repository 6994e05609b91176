/*
 * Plays a device that exchanges data with an org, and checks how new records, changes and
 * deletions travel in both directions. Each test gets a fresh org, a device and the time of a
 * first sync, which `sync` then sends along with its uploads. `news` and `change` build the
 * uploads. Tests replace `device` to act as a colleague, or `lastSync` to act as a device that
 * synced at another time; `sync` reads both when it is called. Some also fake the date, and give
 * it back when they finish.
 */
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from "vitest";
import { type Org, startOrg } from "#org/org";
import { type Entry, entryOf, type Reply, textOf } from "#org/service/envelope";
import { type Device, idsIn, takeDevice } from "#org/testing/device";
import { signIn } from "#org/testing/visitor";

const ORDER = "ZAVAZ__Service_Order__c";
const LINE = "ZAVAZ__Service_Order_Line__c";
const [DAIRY, ORDER_3] = ["001000000000001AAA", "a0W000000000003EAA"];

let org: Org;
let device: Device;
/** When the device last synced. */
let lastSync: string;

beforeEach(async () => {
  org = await startOrg();
  device = await takeDevice(org);
  lastSync = textOf((await device.sync("EVENT_SYNC")).valueMap, "LAST_SYNC")!;
});
afterEach(() => org.stop());

/** Sends a data sync with these uploads, and returns the groups of the answer by name. */
async function sync(parts: Record<string, Entry[]> = {}, more: Entry[] = []): Promise<Record<string, Reply>> {
  // An upload is wrapped as a request of its own, with the time stamp ahead of its entries.
  const uploads = Object.entries(parts).map(([eventName, valueMap]) => {
    const request = { eventName, valueMap: [{ key: "SYNC_TIME_STAMP", value: lastSync }, ...valueMap] };
    return { key: eventName, lstInternal_Request: [request] };
  });
  const answer = await device.sync("ONE_CALL_SYNC", [{ key: "LAST_SYNC_TIME", value: lastSync }, ...uploads, ...more]);
  // An entry with no reply inside stands for itself, so a test can send the CALL_BACK it finds
  // here straight back. The groups keep the order of the answer, which some tests compare.
  const groups = answer.valueMap!.map((entry) => [entry.key, entry.lstInternal_Response?.[0] ?? entry]);
  return Object.fromEntries(groups);
}

function news(kind: "Parent_Object" | "Child_Object", object: string, localId: string, fields: object): Entry {
  // The local id is both the key and the record's Id, so that other new records can refer to it
  // before the org has given a real one.
  const record = { key: localId, value: JSON.stringify({ Id: localId, ...fields }) };
  return { key: kind, value: object, valueMap: [{ key: "Fields", valueMap: [record] }] };
}

function change(id: string, fields: object, before?: object, key = "UPDATE"): Entry {
  const update = { key, value: JSON.stringify({ Id: id, ...fields }) };
  // `before` holds the values that the device had before the edit. If it is left out, the upload
  // says nothing about them.
  const old = before ? [{ key: "BEFORE_SAVE", values: [JSON.stringify({ Id: id, ...before })] }] : [];
  return { key: "object_name", value: ORDER, valueMap: [{ key: "Fields", valueMap: [update, ...old] }] };
}

describe("new records", () => {
  const order = news("Parent_Object", ORDER, "a0W_local_1_1", { ZAVAZ__Company__c: DAIRY });
  const line = news("Child_Object", LINE, "a0L_local_1_2", {
    ZAVAZ__Service_Order__c: "a0W_local_1_1",
    ZAVAZ__Actual_Quantity2__c: "2.0",
  });

  it("get their ids once, also when the answer was lost", async () => {
    org.switches.mishaps.push({ kind: "answer lost", on: "PUT_INSERT", times: 1 });
    // The line stands ahead of the order it belongs to, so the upload can't rely on parents coming
    // first. The mishap strikes once, and the second attempt sends the very same records.
    await expect(sync({ PUT_INSERT: [line, order] })).rejects.toThrow();
    const { PUT_INSERT } = await sync({ PUT_INSERT: [line, order] });
    const [newOrder, newLine] = [ORDER, LINE].map(
      (object) => PUT_INSERT!.valueMap!.find(({ value }) => value === object)!.valueMap![0]!.value as string,
    );
    const [record] = await device.fetch(LINE, [newLine!]);
    // The line now names the order by its new id instead of the local one, and the quantity sent
    // as the text "2.0" is the number 2.
    expect(record).toMatchObject({ ZAVAZ__Service_Order__c: newOrder, ZAVAZ__Actual_Quantity2__c: 2 });
    expect((await device.fetch(ORDER, [newOrder!]))[0]).toMatchObject({ Name: "WO-00093" });
  });

  it.each([
    [{ ZAVAZ__Order_Status__c: "Open" }, "Required field missing: Account"],
    [{ ZAVAZ__Customer_Down__c: "Yes" }, 'Customer Down: "Yes" is no boolean'],
  ])("are refused with a reason that a technician understands: %j", async (fields, reason) => {
    const { PUT_INSERT } = await sync({ PUT_INSERT: [news("Parent_Object", ORDER, "a0W_local_1_3", fields)] });
    expect(entryOf(PUT_INSERT!.valueMap, "ERROR")!.valueMap).toEqual([{ key: reason, values: ["a0W_local_1_3"] }]);
  });

  it("wait with the updates until the device has called its web services", async () => {
    const parts = {
      PUT_INSERT: [order, { key: "After_Insert_Web_Service", value: "true" }],
      PUT_UPDATE: [change(ORDER_3, { ZAVAZ__City__c: "Plön" })],
    };
    const first = await sync(parts);
    // There is no PUT_UPDATE in this answer although the request contained one, and the city below
    // is still the old one. CALL_BACK asks the device to come again.
    expect(Object.keys(first)).toEqual(["LAST_SYNC", "PUT_INSERT", "GET_DELETE", "CALL_BACK"]);
    expect((await device.fetch(ORDER, [ORDER_3]))[0]).toMatchObject({ ZAVAZ__City__c: "Kiel" });
    // The device repeats all its uploads, and the CALL_BACK tells the org where to go on. The
    // answer then has no PUT_INSERT, only the update and what follows it.
    const second = await sync(parts, [first["CALL_BACK"] as Entry, { key: "LAST_INDEX", value: "0" }]);
    expect(Object.keys(second)).toEqual(["PUT_UPDATE", "GET_UPDATE", "GET_UPDATE_DC_OPTIMZED"]);
    expect((await device.fetch(ORDER, [ORDER_3]))[0]).toMatchObject({ ZAVAZ__City__c: "Plön" });
  });
});

describe("changes", () => {
  const taken = { key: ORDER, values: [ORDER_3] };

  it("of a field that somebody else has changed are a conflict, until the technician insists", async () => {
    org.happen("somebody else changes WO-00003");
    const [own, old] = [{ ZAVAZ__Priority__c: "High" }, { ZAVAZ__Priority__c: "Low" }];
    const refused = (await sync({ PUT_UPDATE: [change(ORDER_3, own, old)] }))["PUT_UPDATE"]!.valueMap!;
    expect(refused).toEqual([
      {
        key: "CONFLICT",
        valueMap: [
          {
            key: expect.stringMatching(
              /^Conflict in updating – Last modified date in Online:[-\d]{10} [:\d]{8}; Last modified date in mobile device:.*; Last Data Sync Time:.*\d$/,
            ),
            values: [ORDER_3],
          },
        ],
      },
    ]);
    // The same values as before, old ones included; only the key CLIENT_OVERRIDE makes the
    // difference.
    const forced = await sync({ PUT_UPDATE: [change(ORDER_3, own, old, "CLIENT_OVERRIDE")] });
    expect(forced["PUT_UPDATE"]!.valueMap).toEqual([taken]);
  });

  it.each([
    ["of another field go through", { ZAVAZ__City__c: "Plön" }, { ZAVAZ__City__c: "Kiel" }],
    [
      "that were empty go through, however empty is written",
      { ZAVAZ__Visit_Count__c: "1.0" },
      { ZAVAZ__Visit_Count__c: "0.0" },
    ],
  ])("%s", async (_, fields, before) => {
    // The same event causes a conflict over the priority in the test above, so what lets these
    // changes through is that fields are compared one by one. In the second row, "0.0" has to
    // count as equal to an empty field.
    org.happen("somebody else changes WO-00003");
    expect((await sync({ PUT_UPDATE: [change(ORDER_3, fields, before)] }))["PUT_UPDATE"]!.valueMap).toEqual([taken]);
  });

  it("are a conflict also with what a colleague has sent from the same device", async () => {
    const own = device;
    // No device name is given here, unlike "device-2" further down, so only the user differs.
    device = await takeDevice(org, "dispatch@demo.example");
    await sync({ PUT_UPDATE: [change(ORDER_3, { ZAVAZ__City__c: "Oslo" }, { ZAVAZ__City__c: "Kiel" })] });
    device = own;
    const update = change(ORDER_3, { ZAVAZ__City__c: "Plön" }, { ZAVAZ__City__c: "Kiel" });
    // The city was Kiel when the device last saw it, but the colleague has made it Oslo, so the
    // old value no longer fits.
    expect((await sync({ PUT_UPDATE: [update] }))["PUT_UPDATE"]!.valueMap).toMatchObject([{ key: "CONFLICT" }]);
  });

  it("that come again after a lost answer are no conflict with themselves", async () => {
    const update = change(ORDER_3, { ZAVAZ__City__c: "Plön" }, { ZAVAZ__City__c: "Kiel" });
    org.switches.mishaps.push({ kind: "answer lost", on: "PUT_UPDATE", times: 1 });
    await expect(sync({ PUT_UPDATE: [update] })).rejects.toThrow();
    // The org already holds "Plön" from the first attempt, while the repeated upload still gives
    // "Kiel" as the old value. The other change makes the record newer as well, and still the
    // update must be accepted.
    org.happen("somebody else changes WO-00003");
    expect((await sync({ PUT_UPDATE: [update] }))["PUT_UPDATE"]!.valueMap).toEqual([taken]);
  });
});

describe("what others do", () => {
  it("reaches the device: new names, moved and deleted appointments", async () => {
    org.happen("a customer gets a new name");
    org.happen("an appointment goes to a colleague");
    const { GET_UPDATE } = await sync();
    expect(idsIn(GET_UPDATE!)["Account"]).toEqual(["001000000000002AAA"]);
    // An appointment that now belongs to a colleague is no longer among the technician's calendar
    // records, so it can't come as a change. The device learns of it by its absence from these
    // ids.
    expect(idsIn(GET_UPDATE!, "REC_IDS")["Event"]).not.toContain("00U000000000003EAA");

    const colleague = await takeDevice(org, "de@demo.example", "device-2");
    const deletion = { key: "Fields", valueMap: [{ value: "00U000000000012EAA" }] };
    const part = { eventName: "PUT_DELETE", valueMap: [{ key: "Object_Name", value: "Event", valueMap: [deletion] }] };
    const answer = await colleague.sync("ONE_CALL_SYNC", [{ key: "PUT_DELETE", lstInternal_Request: [part] }]);
    // The answer begins with LAST_SYNC, so the reply to the deletion is the second entry.
    expect(answer.valueMap![1]!.lstInternal_Response![0]!.valueMap).toEqual([
      { key: "Object_Name", value: "Event", valueMap: [{ key: "Sucess", values: ["00U000000000012EAA"] }] },
    ]);
  });

  it.each([
    ["an appointment names it", 0, 0],
    ["the day of an appointment comes near that was planned long before", 40, 15],
  ])("brings an old work order whole, once %s", async (_, daysAhead, daysLater) => {
    const inDays = (days: number) => new Date(Date.now() + days * 86_400_000).toISOString();
    const dispatcher = await signIn(org, "dispatch@demo.example");
    await dispatcher.post("/services/data/v35.0/sobjects/Event", {
      ...{ Subject: "Help Erik", OwnerId: "005000000000003AAA", WhatId: "a0W000000000006EAA" },
      ...{ StartDateTime: inDays(daysAhead), EndDateTime: inDays(daysAhead) },
    });
    // With a last sync on day 1, the appointment made on day 0 doesn't count as changed. It starts
    // on day 40, 39 days after that sync but only 25 days after day 15, so it arrives just because
    // it has moved into the range that devices hold. `inDays` counts from the current date, so
    // this has to come before the date is faked.
    if (daysLater > 0) lastSync = inDays(1).slice(0, 19).replace("T", " ");
    // Only the date is faked; timers run on as usual.
    vi.useFakeTimers({ toFake: ["Date"], now: Date.parse(inDays(daysLater)) });
    onTestFinished(() => void vi.useRealTimers());
    const colleague = await takeDevice(org, "de@demo.example", "device-2");
    const since = { key: "LAST_SYNC_TIME", value: lastSync };
    const answers = await Promise.all([
      colleague.sync("ONE_CALL_SYNC", [since]),
      colleague.sync("PRICE_CALC_DATA", [since, { key: "LAST_INDEX", value: 0 }]),
    ]);
    // Both answers are searched as one text, so it doesn't matter which of the two calls brings a
    // record.
    for (const id of ["a0W000000000006EAA", "a0L000000000061EAA", "a4H000000000001EAA"]) {
      expect(JSON.stringify(answers)).toContain(id);
    }
  });

  it("brings what has long been in a van, once the technician drives it", async () => {
    const since = "2099-01-01 00:00:00";
    // The date is set to the moment of the last sync, so that the change of van made below counts
    // as later than it, while the stock itself has not changed since. The stock can then come only
    // because of the new van.
    vi.useFakeTimers({ toFake: ["Date"], now: Date.parse(`${since}Z`) });
    onTestFinished(() => void vi.useRealTimers());
    const stock = async () => idsIn((await sync())["GET_UPDATE_DC_OPTIMZED"]!)["ZAVAZ__Product_Stock__c"];
    lastSync = since;
    expect(await stock()).toBeUndefined();
    org.happen("a technician gets another van");
    expect(await stock()).toEqual(["a0K000000000004EAA"]);
  });

  it("comes in pages, each record once", async () => {
    org.switches.pageSize = 100;
    lastSync = "2020-01-01 00:00:00";
    const seen: string[] = [];
    let page = await sync();
    seen.push(...Object.values(idsIn(page["GET_UPDATE"]!)).flat());
    // GET_UPDATE is read from the first answer only, but each answer has a share of the other
    // group. The last one is known by its missing CALL_BACK.
    for (;;) {
      const { GET_UPDATE_DC_OPTIMZED: changes, CALL_BACK: following } = page;
      seen.push(...Object.values(idsIn(changes!)).flat());
      if (!following) break;
      // LAST_INDEX tells how far the pages have come; sent back with the CALL_BACK, it makes the
      // next answer continue from there.
      const place = { key: "LAST_INDEX", value: textOf(changes!.valueMap, "LAST_INDEX")! };
      page = await sync({}, [following as Entry, place]);
    }
    // A record that came twice would make the set smaller than the list.
    expect(new Set(seen).size).toBe(seen.length);
    expect(seen.filter((id) => id.startsWith("01t"))).toHaveLength(412);
  });
});
