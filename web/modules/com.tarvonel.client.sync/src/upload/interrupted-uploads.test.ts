/*
 * Plays through syncs that break off between device and org: an answer gets lost, the power goes,
 * or the device refuses to store something. Typically a test saves a record, arranges the mishap
 * and starts a sync without awaiting it. It polls until the org has the data, restarts the device,
 * and syncs again. Then it compares the rows on both sides and looks for leftover conflicts and
 * unsent changes. Device, org and office are shared through the imported testing module, so a
 * mishap or refusal has to be taken back before the sync that is meant to succeed.
 */
import { beforeEach, describe, expect, it, vi } from "vitest";
import { Data, SyncData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { insertInto } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { takeDevice } from "#org/testing/device";
import { forgetRecentItems, readChanges } from "../sync-step/change-log.ts";
import { atNextCall } from "../testing/at-next-call.ts";
import { Office } from "../testing/office.ts";
import { USERNAME } from "../testing/sync-device.ts";
import {
  conflicts,
  decide,
  device,
  KNOWN,
  type Order,
  office,
  ordersAtOrg,
  ordersHere,
  org,
  sendFromOffice,
  unsent,
} from "./testing/org-and-device.ts";
import { CUSTOMER, LINE, ORDER } from "./testing/working-device.ts";

// With this option the functions keep their real behaviour but become spies, so that atNextCall
// can step in at a single call of readChanges or forgetRecentItems.
vi.mock(import("../sync-step/change-log.ts"), { spy: true });

it("sends what waits for an order that is open again when the first sync after a start comes", async () => {
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Oslo" });
  await device.restart();
  await device.takeUp();
  // The order counts as open on a page during the whole sync, and is released right after it. The
  // change saved before the restart has to go up nevertheless.
  SyncData.addOpenRecords("page", [KNOWN]);
  const hasSucceeded = await device.sync();
  SyncData.removeOpenRecords("page");
  expect([hasSucceeded, ...(await ordersAtOrg(`Id = '${KNOWN}'`))]).toMatchObject([true, { city: "Oslo" }]);
});

it("keeps what others have written in an order when the power goes before a sync has fetched it", async () => {
  const sync = () => device.sync(undefined, "ONECALLSYNC", { USER_INFO: { UserId: "005000000000001AAA" } });
  const { technician } = device.device;
  const { post } = technician;
  const losePowerInSync = async () => {
    // Resolves as soon as the sync wants to fetch records after its update has gone up. From then
    // on the device has no requests left, so the update is at the org while the office's values
    // haven't come down.
    await new Promise<void>((isFetching) => {
      let isSent = false;
      technician.post = async (path, body, headers) => {
        // Once set, the flag stays set. A fetch that comes before the upload therefore doesn't end
        // the power too early.
        isSent ||= String(body).includes('"PUT_UPDATE"');
        if (isSent && String(body).includes('"TX_FETCH"')) device.device.requestsLeft = 0;
        if (device.device.requestsLeft <= 0) isFetching();
        return post<never>(path, body, headers);
      };
      // Nobody awaits this sync, because it can't be expected to finish once the power is gone.
      // The promise around it reports the right moment instead.
      void sync();
    });
    technician.post = post;
    await device.restart();
    await device.takeUp();
  };
  device.set("IPAD018_SET016", "false"); // whole records go up
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__Visit_Note__c: "Ring twice" });
  await (await Office.open(org)).change(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Bergen" });
  await sync();
  decide("CLIENT_OVERRIDE");
  await losePowerInSync();
  // The device still lacks the office's Bergen when this is saved. Since whole records go up, its
  // old city would go along with the new note and replace Bergen, unless the next sync notices the
  // gap.
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__Visit_Note__c: "Use the gate" });
  await sync();
  expect(await ordersAtOrg(`Id = '${KNOWN}'`)).toMatchObject([{ city: "Bergen", note: "Use the gate" }]);
});

it("takes a time that was typed as 7:45 for the technician's own when the answer got lost", async () => {
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__Access_From__c: "7:45" });
  // The org carries the change out, but the device never hears of it and has to send it again
  // after the restart.
  org.switches.mishaps.push({ kind: "answer lost", on: "ONE_CALL_SYNC" });
  void device.sync();
  // Asks only whether there is a time at all, because the org may write 7:45 in another form. That
  // difference in form is also what must not pass for somebody else's change in the second sync.
  const atOrg = () => office.query(`SELECT Id FROM ${ORDER} WHERE Id = '${KNOWN}' AND ZAVAZ__Access_From__c != null`);
  await expect.poll(atOrg).toHaveLength(1);
  await device.restart();
  org.switches.mishaps.length = 0;
  await device.takeUp();
  await device.sync();
  expect([...conflicts(), ...unsent()]).toEqual([]);
});

describe("a new record", () => {
  describe("that the server has taken without the device's knowledge", () => {
    let order: string;
    const atOrg = () => ordersAtOrg("ZAVAZ__Street__c = 'Storgata 1'");

    // Leaves the same order on both sides: at the org under the server's id with the city Moss,
    // and on the device under the local id in order. The tests start from there, before any sync
    // has told the device of the server's id.
    beforeEach(async () => {
      order = await device.save(ORDER, { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__Street__c: "Storgata 1" });
      await device.save(ORDER, { Id: order, ZAVAZ__City__c: "Moss" });
      org.switches.mishaps.push({ kind: "answer lost", on: "ONE_CALL_SYNC" });
      void device.sync();
      // The restart must not come before the org has stored the order, or the tests would deal
      // with a record that was simply never sent.
      await expect.poll(atOrg).toHaveLength(1);
      await device.restart();
      org.switches.mishaps.length = 0;
      await device.takeUp();
    });

    it("is not taken twice, nor is a later change lost", async () => {
      // for a box that isn't ticked the server says "false", and the device has no value
      await device.save(ORDER, { Id: order, ZAVAZ__City__c: "Mandal", ZAVAZ__Customer_Down__c: true });
      // The order goes up once more under its local id. A single order with the city Mandal on
      // both sides shows that the repetition has found the first one, and that the later change
      // came along.
      await device.sync();
      expect(await atOrg()).toMatchObject([{ city: "Mandal" }]);
      expect(ordersHere("ZAVAZ__Street__c = 'Storgata 1'")).toMatchObject([{ city: "Mandal" }]);
      expect([...conflicts(), ...unsent()]).toEqual([]);
    });

    it("doesn't stand beside itself when the technician fetches it by hand", async () => {
      const [{ Id }] = (await atOrg()) as [Order];
      device.device.application.getUserInfo = () => ({ UserId: "005000000000001AAA" });
      await device.device.manager.downloadRecordOnDemand({ data: { recordId: Id, objectName: ORDER } });
      // The download brings the order under the server's id, yet a single row may remain, and it
      // keeps the local id by which the device knows it.
      expect(ordersHere("ZAVAZ__Street__c = 'Storgata 1'")).toMatchObject([{ Id: order }]);
    });

    it("asks where somebody else has gone on with what was typed here", async () => {
      await device.save(ORDER, { Id: order, ZAVAZ__City__c: "Mandal" });
      const [{ Id }] = (await atOrg()) as [Order];
      const value = JSON.stringify({ Id, ZAVAZ__City__c: "Bergen" });
      await sendFromOffice("PUT_UPDATE", { key: "CLIENT_OVERRIDE", value });
      // Since Moss went up, the city has become Bergen at the org and Mandal here. Neither may win
      // silently: each side keeps its own city, the device's row takes the server's id, and a
      // conflict waits for a decision.
      await device.sync();
      expect(await atOrg()).toMatchObject([{ city: "Bergen" }]);
      expect(ordersHere(`Id = '${Id}'`)).toMatchObject([{ city: "Mandal" }]);
      expect(conflicts()).toMatchObject([{ Id, error_type: "conflict" }]);
    });

    // In each case the row goes after the org has taken the order and before the device knows of
    // that. In the last one the device has two rows for it, one under the server's id and one
    // under the local id, and neither may survive.
    it.each([
      ["deleted", () => device.delete(order)],
      // the deletion isn't logged: when the page looked, the upload hadn't begun
      [
        "deleted in the moment in which it was sent",
        async () => device.device.run(`DELETE FROM ${ORDER} WHERE Id = '${order}'`),
      ],
      [
        "deleted after a download has brought it once more",
        async () => {
          const [{ Id }] = (await atOrg()) as [Order];
          device.device.run(insertInto<string>(ORDER, { Id, ZAVAZ__Street__c: "Storgata 1" }));
          await device.delete(order);
        },
      ],
    ])("doesn't come back when it is %s", async (_, remove) => {
      await remove();
      await device.sync();
      expect([...(await atOrg()), ...ordersHere("ZAVAZ__Street__c = 'Storgata 1'"), ...unsent()]).toEqual([]);
    });
  });

  it("that has got nothing but its id when the power went keeps what the server knows of it", async () => {
    // Empties the owner and the creation date, so the row looks as if only its id had been stored.
    // The empty owner must not reach the org with the new city.
    device.device.run(`UPDATE ${ORDER} SET OwnerId = '', CreatedDate = '' WHERE Id = '${KNOWN}'`);
    await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Larvik" });
    await device.sync();
    expect(await ordersAtOrg(`OwnerId = '005000000000001AAA' AND Id = '${KNOWN}'`)).toMatchObject([{ city: "Larvik" }]);
  });

  it("has the server's id everywhere after a restart, wherever the power has cut off its renaming", async () => {
    const order = await device.save(ORDER, { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__City__c: "Hamar" });
    // The device refuses the statement that begins like this, so the sync stops while it is
    // replacing the old id. By then the org has the order, and some tables may have the new id
    // already.
    device.device.refused = "UPDATE OR REPLACE `ClientSuccSyncLog`";
    await device.sync();
    device.device.refused = undefined;
    // This line is saved with the order's old id after the renaming was cut off. It has to point
    // to the server's id later, though the sync never saw it.
    const line = await device.save(LINE, { ZAVAZ__Service_Order__c: order, ZAVAZ__Line_Type__c: "Parts" }, order);
    await device.restart();
    await device.takeUp();
    // No sync has run since the restart. The ids checked here must therefore have been put in
    // place at the start, from the notes that the sync left.
    const [{ Id }] = (await ordersAtOrg("ZAVAZ__City__c = 'Hamar'")) as [Order];
    expect(ordersHere("ZAVAZ__City__c = 'Hamar'")).toMatchObject([{ Id }]);
    const references = device.read(`SELECT ZAVAZ__Service_Order__c AS work FROM ${LINE} WHERE Id = '${line}'`);
    expect(references).toEqual([{ work: Id }]);
    await device.save(ORDER, { Id, ZAVAZ__City__c: "Moss" });
    await device.sync();
    expect(await ordersAtOrg(`Id = '${Id}'`)).toMatchObject([{ city: "Moss" }]);
    expect([...conflicts(), ...unsent()]).toEqual([]);
  });

  it("doesn't come down beside itself when the device can't store its id", async () => {
    const order = await device.save(ORDER, { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__City__c: "Hamar" });
    // This is the key under which notingNewIds stores the ids of the answer, made of its prefix
    // and the first local id. Without that note the sync has to fail before the new id is used.
    device.device.refused = `NEW_IDS.${order}`;
    // Listens before the sync starts, since the event comes while it runs.
    const failure = device.device.hears("SYNC_FAILED");
    expect(await device.sync()).toBe(false);
    expect(await failure).toMatchObject({ errorMessage: expect.stringContaining("free space") });
    device.device.refused = undefined;
    expect(ordersHere("ZAVAZ__City__c = 'Hamar'")).toHaveLength(1);
    await device.sync();
    // Compares whole rows, ids included: after the second sync the device's only copy has the id
    // that the org gave it.
    expect(ordersHere("ZAVAZ__City__c = 'Hamar'")).toEqual(await ordersAtOrg("ZAVAZ__City__c = 'Hamar'"));
  });

  describe("whose answer got lost before the org's own code has stumbled over it", () => {
    const isStreet = "ZAVAZ__Street__c = 'Storgata 1'";
    const sync = () => device.sync(undefined, "ONECALLSYNC", { USER_INFO: { UserId: "005000000000001AAA" } });
    // The first insertion reaches the org but its answer doesn't, and the following ones fail in a
    // trigger as often as stumbles says. After 1 failure the sync still gets through by itself.
    // After 4 it ends while the order has its local id, which is returned.
    const syncAfter = async (stumbles: number) => {
      device.set("IPAD018_SET016", "true");
      const order = await device.save(ORDER, {
        ZAVAZ__Company__c: CUSTOMER,
        ZAVAZ__Street__c: "Storgata 1",
        ZAVAZ__City__c: "Typed here",
      });
      await device.save(ORDER, { Id: order, ZAVAZ__City__c: "Sent" });
      org.switches.mishaps.push(
        { kind: "answer lost", on: "PUT_INSERT", times: 1 },
        { kind: "trigger fails", on: "PUT_INSERT", times: stumbles },
      );
      await sync();
      return order;
    };

    // Sends an insertion by hand from a second device of the same user. Only the street varies, so
    // a test can make the order look like the one on this device or differ from it.
    const makeOnPhone = async (ZAVAZ__Street__c: string) => {
      const phone = await takeDevice(org, USERNAME, "phone");
      const value = JSON.stringify({ ZAVAZ__Company__c: CUSTOMER, ZAVAZ__Street__c });
      const fields = { key: "Fields", valueMap: [{ key: "a0W_local_1_1", value }] };
      const valueMap = [{ key: "Parent_Object", value: ORDER, valueMap: [fields] }];
      await phone.sync("ONE_CALL_SYNC", [{ key: "PUT_INSERT", lstInternal_Request: [{ valueMap }] }]);
    };

    it("isn't confused with one that the org has refused, and that was made anew on another device", async () => {
      // Without a company the org refuses this order, so the one from the phone is a different
      // record in spite of the same street. Both have to stand here afterwards.
      await device.save(ORDER, { ZAVAZ__Street__c: "Storgata 1" });
      await makeOnPhone("Storgata 1");
      await sync();
      expect(ordersHere(isStreet)).toHaveLength(2);
    });

    it("doesn't come down beside itself when that passes", async () => {
      await syncAfter(1);
      expect(ordersHere(isStreet)).toEqual(await ordersAtOrg(isStreet));
    });

    it("stands here once for as long as that lasts, while what was made on another device comes", async () => {
      await makeOnPhone("Storgata 2");
      const order = await syncAfter(4);
      expect(ordersHere("ZAVAZ__Street__c = 'Storgata 2'")).toHaveLength(1);
      // Returns to the city of the very first save. That is still a change, because the org has
      // received "Sent" in between.
      await device.save(ORDER, { Id: order, ZAVAZ__City__c: "Typed here" });
      const [{ Id }] = (await ordersAtOrg(isStreet)) as [Order];
      await (await Office.open(org)).change(ORDER, { Id, ZAVAZ__Visit_Note__c: "Typed there" });
      await sync();
      // The insertion still hasn't been confirmed, so the row keeps its local id, and the office's
      // copy must not appear beside it. The next sync brings the id and both changes together.
      expect(ordersHere(isStreet)).toMatchObject([{ Id: order }]);
      await sync();
      const joined = [{ Id, city: "Typed here", note: "Typed there" }];
      expect([ordersHere(isStreet), await ordersAtOrg(isStreet)]).toEqual([joined, joined]);
    });

    it.each([
      ["all goes well", undefined],
      ["the power goes meanwhile", "UPDATE OR REPLACE `ClientSuccSyncLog`"],
    ])("becomes one again where the office has changed it beyond recognition: %s", async (_, refused) => {
      const order = await syncAfter(4);
      const [{ Id }] = (await ordersAtOrg(isStreet)) as [Order];
      // With another company the org's order no longer resembles what was sent, so the sync takes
      // it for a second record, and two rows stand here for a while.
      await (await Office.open(org)).change(ORDER, { Id, ZAVAZ__Company__c: "001000000000002AAA" });
      await sync();
      expect(ordersHere(isStreet)).toHaveLength(2);
      // Each of the two rows gets a change of its own. When they become one, the note from the one
      // and the city from the other have to survive.
      await device.save(ORDER, { Id, ZAVAZ__Visit_Note__c: "Typed there" });
      await device.save(ORDER, { Id: order, ZAVAZ__City__c: "Typed here" });
      // In the second case the joining is cut off at this statement, and the restart below has to
      // finish it. In the first case nothing is refused.
      device.device.refused = refused;
      await sync();
      device.device.refused = undefined;
      await device.restart();
      await device.takeUp();
      const joined = [{ Id, city: "Typed here", note: "Typed there" }];
      expect(ordersHere(isStreet)).toEqual(joined);
      await sync();
      expect([ordersHere(isStreet), await ordersAtOrg(isStreet)]).toEqual([joined, joined]);
      expect([...conflicts(), ...unsent()]).toEqual([]);
    });
  });

  it("goes when somebody has deleted it at the server before its id has arrived", async () => {
    await device.save(ORDER, { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__City__c: "Hamar" });
    // So many lost answers outlast the attempts of the sync, which therefore can't learn the id
    // before the restart.
    org.switches.mishaps.push({ kind: "answer lost", on: "PUT_INSERT", times: 100 });
    void device.sync();
    const [{ Id }] = await vi.waitUntil(async () => {
      const found = await ordersAtOrg("ZAVAZ__City__c = 'Hamar'");
      return found.length > 0 && (found as [Order]);
    });
    await device.restart();
    await device.takeUp();
    org.switches.mishaps.length = 0;
    await (await Office.open(org)).delete(ORDER, Id);
    await device.sync();
    expect([...ordersHere("ZAVAZ__City__c = 'Hamar'"), ...conflicts(), ...unsent()]).toEqual([]);
  });

  it("goes at the server, too, if it is deleted when the next sync is about to send it again", async () => {
    const order = await device.save(ORDER, { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__City__c: "Hamar" });
    org.switches.mishaps.push({ kind: "answer lost", on: "PUT_INSERT", times: 100 });
    void device.sync();
    await vi.waitUntil(async () => (await ordersAtOrg("ZAVAZ__City__c = 'Hamar'")).length > 0);
    await device.restart();
    await device.takeUp();
    org.switches.mishaps.length = 0;
    // The order is deleted just before SyncPutInsert reads the log, and the real read follows. The
    // step then finds no order to send, although the org has one from the first attempt that must
    // go as well.
    atNextCall(readChanges, "SyncPutInsert", async (read) => {
      await device.delete(order);
      return read();
    });
    await device.sync();
    await device.sync();
    expect([...(await ordersAtOrg("ZAVAZ__City__c = 'Hamar'")), ...unsent()]).toEqual([]);
  });

  it("still waits when a page saves it in the moment in which the server confirms its deletion", async () => {
    const Id = await device.save(LINE, { ZAVAZ__Service_Order__c: KNOWN, ZAVAZ__Line_Type__c: "Parts" }, KNOWN);
    org.switches.mishaps.push({ kind: "answer lost", on: "PUT_INSERT" });
    void device.sync();
    // Waits until the log marks the line as sent. From then on the device can't tell whether the
    // org has it.
    await expect.poll(() => device.read(`SELECT Id FROM ClientSyncLog WHERE sent = 'true'`)).toHaveLength(1);
    await device.restart();
    org.switches.mishaps.length = 0;
    await device.takeUp();
    // Is loaded before the deletion, so that the page can still save the line when its row is
    // gone.
    const record = await Data.getRecord({ Id });
    await device.delete(Id);
    // The page writes the line as a new record while SyncPutDelete clears up after the confirmed
    // deletion. That entry is younger than the deletion and must stay in the log.
    atNextCall(forgetRecentItems, "SyncPutDelete", async () => {
      record.setValue("Work_Description", "Pump");
      const { change } = await record.writeRecord();
      await SyncData.writeSyncRecords({ insertRecords: change ? [change] : [] });
    });
    await device.sync();
    expect(unsent()).toEqual([{ Id }]);
  });
});

// In the first case the others touch the note, which merges with the technician's city. In the
// second they touch the city itself, so the technician has to be asked even though the change
// bears their own name.
it.each([
  { who: "somebody else", user: "dispatch@demo.example", theirs: { ZAVAZ__Visit_Note__c: "Use the gate" } },
  { who: "the technician on another device", user: USERNAME, theirs: { ZAVAZ__City__c: "Bergen" }, isAsked: true },
])(
  "goes on from a change that the server has taken without the device's knowledge, and $who has gone on with",
  async (example) => {
    device.set("IPAD018_SET016", "true"); // the server hears of changed fields only
    await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Moss" });
    org.switches.mishaps.push({ kind: "answer lost", on: "ONE_CALL_SYNC" });
    void device.sync();
    await expect.poll(() => ordersAtOrg("ZAVAZ__City__c = 'Moss'")).toHaveLength(1);
    await device.restart();
    org.switches.mishaps.length = 0;
    await device.takeUp();
    // The device still waits for news of Moss, while the org has it. Mandal must count as a step
    // on from Moss, and not as a clash with it.
    await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Mandal" });
    await (await Office.open(org, example.user)).change(ORDER, { Id: KNOWN, ...example.theirs });
    await device.sync(undefined, "ONECALLSYNC", { USER_INFO: { UserId: "005000000000001AAA" } });
    expect(conflicts()).toHaveLength(example.isAsked ? 1 : 0);
    // Changes nothing in the first case, where no conflict is stored.
    decide("CLIENT_OVERRIDE");
    await device.sync();
    expect([...conflicts(), ...unsent()]).toEqual([]);
    // Where the others left the note alone, the order still has the one it started with.
    const note = example.theirs.ZAVAZ__Visit_Note__c ?? "Priority High";
    expect(await ordersAtOrg(`Id = '${KNOWN}'`)).toEqual([{ Id: KNOWN, city: "Mandal", note }]);
  },
);
