/*
 * Plays through what happens to records that change on the device, at the org or on both sides in
 * the middle of a sync. The tests share one device and one org, and place a change at an exact
 * moment by wrapping the technician's `post`, a function of the sync or the org's own code before
 * they start the sync. Afterwards they compare the rows on both sides with the open conflicts and
 * the unsent work. A value may neither vanish nor overwrite somebody else's without a question,
 * and the technician's own typing must not be taken for a colleague's.
 */
import { describe, expect, it, vi } from "vitest";
import { Deferred, KLOR } from "#lib/utils";
import type { AbstractClient } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import { Data, SyncData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { insertInto } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { passSeconds } from "#org/crm/times";
import { Refusal } from "#org/refusal";
import { readChanges } from "../sync-step/change-log.ts";
import { refreshRecords } from "../sync-step/server-changes.ts";
import { UPLOAD } from "../syncs.ts";
import { atNextCall } from "../testing/at-next-call.ts";
import { Office } from "../testing/office.ts";
import { USERNAME } from "../testing/sync-device.ts";
import { SyncPutInsert } from "./put-insert.ts";
import {
  conflicts,
  decide,
  device,
  duringSync,
  KNOWN,
  office,
  ordersAtOrg,
  ordersHere,
  org,
  unsent,
} from "./testing/org-and-device.ts";
import { Visits } from "./testing/visits.ts";
import { CUSTOMER, LINE, ORDER, WorkingDevice } from "./testing/working-device.ts";

// With `spy`, the real functions go on working, but a test can step in at a single call of them,
// as `atNextCall` does below.
vi.mock(import("../sync-step/change-log.ts"), { spy: true });
vi.mock(import("../sync-step/server-changes.ts"), { spy: true });

it.each([
  { moment: "just after both sides have agreed on another field", text: "UPDATE `ClientSyncLog` SET `old_values`" },
  { moment: "while another field goes up", text: "PUT_UPDATE" },
])(
  "asks about what is saved $moment, if a colleague's value has arrived since the page was opened",
  async ({ text }) => {
    device.set("IPAD018_SET016", "true"); // otherwise the org would object to the whole record
    const [note, city] = ["ZAVAZ__Visit_Note__c", "ZAVAZ__City__c"];
    await device.save(ORDER, { Id: KNOWN, [note]: "Ring twice" });
    // The note is the same on both sides, so they can agree on it. Only the city differs from what
    // the device knows.
    await (await Office.open(org)).change(ORDER, { Id: KNOWN, [note]: "Ring twice", [city]: "Moss" });
    // The page has to be read before the first sync: it then still holds the old city when "Moss"
    // reaches the device.
    const page = await Data.getRecord({ Id: KNOWN });
    page.setValue("City", "Oslo");
    const client = KLOR.Package("com.tarvonel.client.nativeservice")["Client"] as typeof AbstractClient;
    // Taken before the spy replaces it, because the spy itself has to pass each command on to the
    // real one.
    const { execute } = client;
    let saving: Promise<void> | undefined;
    vi.spyOn(client, "execute").mockImplementation((command) => {
      execute.call(client, command);
      // Several commands may contain the text, but `??=` lets only the first of them save the
      // page. The save isn't awaited here, so the test waits for it after the syncs.
      if (JSON.stringify(command.parameters).includes(text)) saving ??= savePage();
    });
    const savePage = async () => {
      const { change } = await page.writeRecord();
      await Data.writeSyncRecords([], [change!]);
    };
    for (const _ of [1, 2]) await device.sync();
    await saving;
    expect(conflicts()).toMatchObject([{ Id: KNOWN, error_type: "conflict", override_flag: "" }]);
    // Until somebody decides, each side keeps its own city: "Oslo" doesn't go up, and "Moss"
    // doesn't replace it here.
    expect([ordersHere(`Id = '${KNOWN}'`), await ordersAtOrg(`Id = '${KNOWN}'`)]).toMatchObject([
      [{ city: "Oslo" }],
      [{ city: "Moss" }],
    ]);
  },
);

it("asks about what is typed into an order while the technician's last word on another field goes up", async () => {
  device.set("IPAD018_SET016", "true");
  const colleague = await Office.open(org);
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Oslo" });
  await colleague.change(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Moss" });
  await device.sync();
  // The first sync has found two cities, "Oslo" and "Moss". This decision lets the technician's go
  // up with the next one.
  decide("CLIENT_OVERRIDE");
  org.switches.objections = 1; // so that the order goes up twice
  const { technician } = device.device;
  const { post } = technician;
  const note = "ZAVAZ__Visit_Note__c";
  // One step for each time that the order goes up: the technician types a note during the first
  // upload, and the colleague another one before the second. Once the list is empty, `shift`
  // yields nothing and further requests pass unchanged.
  const typing = [
    () => device.save(ORDER, { Id: KNOWN, [note]: "Use the gate" }),
    () => colleague.change(ORDER, { Id: KNOWN, [note]: "Ring twice" }),
  ];
  technician.post = async (path, body, headers) => {
    if (String(body).includes('"ONE_CALL_SYNC"')) await typing.shift()?.();
    return post<never>(path, body, headers);
  };
  await device.sync();
  // The decision was about the city alone. It arrives, but it must not carry the technician's note
  // over the colleague's, so the note becomes a question of its own.
  expect(await ordersAtOrg(`Id = '${KNOWN}'`)).toMatchObject([{ city: "Oslo", note: "Ring twice" }]);
  expect([ordersHere(`Id = '${KNOWN}'`), conflicts()]).toMatchObject([
    [{ note: "Use the gate" }],
    [{ override_flag: "" }],
  ]);
});

// Two ways to make the order go up a second time: the org refuses the first attempt because the
// row is locked, or another field has changed there since.
it.each(["somebody is just saving it", "the office has changed something else"])(
  "asks about what others type just as an order on which the technician insists goes up once more: %s",
  async (reason) => {
    const colleague = await Office.open(org);
    const note = "ZAVAZ__Visit_Note__c";
    await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Oslo" });
    await colleague.change(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Moss" });
    await device.sync();
    decide("CLIENT_OVERRIDE");
    await device.save(ORDER, { Id: KNOWN, [note]: "Use the gate" });
    passSeconds(5);
    let isInUse = reason === "somebody is just saving it";
    if (!isInUse) await colleague.change(ORDER, { Id: KNOWN, ZAVAZ__Street__c: "Dock 4" });
    // Only what the technician's user writes is refused. The colleague's change has to get through
    // while the row counts as locked.
    org.ownCode.push(({ object, crm }) => {
      if (isInUse && object === ORDER && crm.user["Username"] === USERNAME)
        throw new Refusal(400, "UNABLE_TO_LOCK_ROW");
      return undefined;
    });
    const { technician } = device.device;
    const { post } = technician;
    let uploads = 0;
    technician.post = async (path, body, headers) => {
      // `uploads` rises only for requests that contain an update. Right before the second one the
      // lock ends and the colleague's note is stored, so what the device learned at the first
      // attempt is outdated.
      if (String(body).includes('"PUT_UPDATE"') && ++uploads === 2) {
        isInUse = false;
        await colleague.change(ORDER, { Id: KNOWN, [note]: "Ring twice" });
      }
      return post<never>(path, body, headers);
    };
    await device.sync();
    // Without a second upload the colleague would never have typed the note, and the expectations
    // below would test something else.
    expect(uploads).toBe(2);
    // Even the city on which the technician insisted stays "Moss": the order waits as a whole
    // until they have decided again.
    expect(await ordersAtOrg(`Id = '${KNOWN}'`)).toMatchObject([{ city: "Moss", note: "Ring twice" }]);
    expect(conflicts()).toMatchObject([{ error_type: "conflict", override_flag: "" }]);
  },
);

it.each([1, 2])("counts a visit also where others count in the moment of %i uploads", async (times) => {
  const count = "ZAVAZ__Visit_Count__c";
  const colleague = await Office.open(org);
  device.set("IPAD018_SET016", "true");
  const [known] = device.read<{ [count]: number }>(`SELECT ${count} FROM ${ORDER} WHERE Id = '${KNOWN}'`);
  const before = Number(known![count]);
  await new Visits().count(device, KNOWN, "");
  const { technician } = device.device;
  const { post } = technician;
  let others = 0;
  technician.post = async (path, body, headers) => {
    // Somebody else counts right before each of the first uploads, so the number from which the
    // device started is outdated each time.
    if (String(body).includes('"PUT_UPDATE"') && others < times) {
      await colleague.change(ORDER, { Id: KNOWN, [count]: before + ++others });
    }
    return post<never>(path, body, headers);
  };
  await device.sync();
  await device.sync();
  expect([...conflicts(), ...unsent()]).toEqual([]);
  const q = `SELECT ${count} FROM ${ORDER} WHERE Id = '${KNOWN}'`;
  // Every visit counts once. With two uploads disturbed, the others bring the count to `before +
  // 2`, and the technician's own visit makes it `before + 3`. Sending the device's number as it is
  // would lose visits.
  expect(await office.query(q)).toMatchObject([{ [count]: before + times + 1 }]);
});

it("asks nobody about an order that goes up once more, also where it waits for a line that was saved meanwhile", async () => {
  // This session uses the technician's own username, so its change to the note isn't a
  // colleague's.
  const service = await Office.open(org, USERNAME);
  const other = "a0W000000000002EAA";
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Oslo" });
  await device.save(LINE, { [ORDER]: other, ZAVAZ__Line_Type__c: "Parts" }, other);
  await service.change(ORDER, { Id: KNOWN, ZAVAZ__Visit_Note__c: "Use the gate" });
  // The line belongs to the order that is just going up, while the one saved before the sync
  // belongs to another order.
  await duringSync(() => device.save(LINE, { Id: "a0L000000000001EAA", ZAVAZ__Work_Description__c: "Oil" }, KNOWN));
  expect([...conflicts(), ...unsent()]).toEqual([]);
  expect(await ordersAtOrg(`Id = '${KNOWN}'`)).toMatchObject([{ city: "Oslo", note: "Use the gate" }]);
});

describe("while a sync runs", () => {
  it("the technician may go on with a record, and nothing is lost", async () => {
    await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Bodø" });
    await duringSync(() => device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Narvik" }));
    // Already before the next sync, the answer to "Bodø" must not replace what was typed after it.
    expect(ordersHere(`Id = '${KNOWN}'`)).toMatchObject([{ city: "Narvik" }]);
    await device.sync();
    expect(ordersHere(`Id = '${KNOWN}'`)).toMatchObject([{ city: "Narvik" }]);
    expect(await ordersAtOrg(`Id = '${KNOWN}'`)).toMatchObject([{ city: "Narvik" }]);
  });

  it("what was saved is taken up once, or not at all where the device can't write: it would go up a second time", async () => {
    await duringSync(() => device.save(ORDER, { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__City__c: "Hamar" }));
    // With this trigger no row can leave `ClientSuccSyncLog`, where the save made during the sync
    // waits for its turn.
    const refuse = "BEFORE DELETE ON ClientSuccSyncLog BEGIN SELECT RAISE(ABORT, 'The disk is full'); END";
    device.device.run(`CREATE TRIGGER full ${refuse}`);
    await device.sync();
    // The order is either at the org or still unsent. Two entries would mean that it goes up
    // again, none that it is lost.
    expect([...(await ordersAtOrg("ZAVAZ__City__c = 'Hamar'")), ...unsent()]).toHaveLength(1);
  });

  it("a new record may be saved as it is in the very moment in which it gets its id", async () => {
    const lines = () => device.read(`SELECT Id FROM ${LINE} WHERE ZAVAZ__Service_Order__c = '${KNOWN}'`);
    const before = lines().length;
    const values = { ZAVAZ__Service_Order__c: KNOWN, ZAVAZ__Line_Type__c: "Parts" };
    const Id = await device.save(LINE, values, KNOWN);
    // The first write of the sync is replaced by a save of the same line under the id that it has
    // had so far. Later calls reach the real function again.
    vi.spyOn(SyncData, "writeSyncRecords").mockImplementationOnce(() => {
      const saved = device.save(LINE, { ...values, Id }, KNOWN);
      return Deferred.of(saved.then(() => {})).promise();
    });
    await device.sync();
    await device.sync();
    // One line more, not two: the save under the old id must not leave a second copy beside the
    // one with the server's id.
    expect(lines()).toHaveLength(before + 1);
    expect(unsent()).toEqual([]);
  });

  it("what the technician has typed is nobody else's change, however fast they go on", async () => {
    const type = (Id: string, city: string) => device.save(ORDER, { Id, ZAVAZ__City__c: city });
    await duringSync(() => type(KNOWN, "Bodø"));
    const { writeSyncRecords } = SyncData;
    // The technician types "Narvik" before the sync's own records are written, which then follow
    // through the original function.
    vi.spyOn(SyncData, "writeSyncRecords").mockImplementationOnce((replayed) =>
      Deferred.of(type(KNOWN, "Narvik").then(() => writeSyncRecords(replayed))).promise(),
    );
    const made = await device.save(ORDER, { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__City__c: "Bodø" });
    // Here the new order changes just before the insert step reads the changes.
    atNextCall(readChanges, "SyncPutInsert", async (read) => {
      await type(made, "Narvik");
      return read();
    });
    // One note is saved before the changes are read and one after, so the step finds the first but
    // can't know of the second.
    atNextCall(readChanges, "SyncPutUpdate", async (read) => {
      await device.save(ORDER, { Id: KNOWN, ZAVAZ__Visit_Note__c: "Use the gate" });
      const found = await read();
      await device.save(ORDER, { Id: KNOWN, ZAVAZ__Visit_Note__c: "Ring first" });
      return found;
    });
    // By now the order is addressed by the id in the received record, and "Alta" is typed after
    // that record was read.
    atNextCall(refreshRecords, "SyncPutInsert", async (refresh) => {
      const received = await refresh();
      await type(String(received[0]!["Id"]), "Alta");
      return received;
    });
    // The steps are copied, so that nothing a run does to them reaches the shared `UPLOAD`. The
    // added step fetches changes after the upload, when the device's own could look like somebody
    // else's.
    await device.sync([...structuredClone(UPLOAD), ["SyncFetchUpdatedRecords"]]);
    expect(conflicts()).toEqual([]);
    await device.sync();
    // The known order ends with "Narvik", the new one went from "Bodø" over "Narvik" to "Alta".
    expect(await ordersAtOrg("ZAVAZ__City__c IN ('Narvik', 'Alta')")).toHaveLength(2);
  });

  it.each([
    { answer: "arrives", isLost: false },
    { answer: "gets lost", isLost: true },
  ])("what the server stores in a form of its own is nobody else's change: its answer $answer", async ({ isLost }) => {
    const { technician } = device.device;
    const { post } = technician;
    const typed = new Deferred();
    technician.post = async (path, body, headers) => {
      // The blank at the end is cut off on the way, so the org stores another text than the device
      // has sent.
      const answer = await post<never>(path, String(body).replace("Use the gate ", "Use the gate"), headers);
      if (!String(body).includes("Use the gate ")) return answer;
      // The comma after "gate" keeps this text from matching the check above, so its own upload
      // passes without another save.
      await device.save(ORDER, { Id: KNOWN, ZAVAZ__Visit_Note__c: "Use the gate, then ring" });
      if (isLost) device.device.requestsLeft = 0;
      typed.resolve();
      return answer;
    };
    const sync = () => {
      const state = { USER_INFO: { UserId: "005000000000001AAA" } };
      return device.sync([...structuredClone(UPLOAD), ["SyncFetchUpdatedRecords"]], "ONECALLSYNC", state);
    };
    await device.save(ORDER, { Id: KNOWN, ZAVAZ__Visit_Note__c: "Use the gate " });
    const first = sync();
    // Waits for the moment in which the note has been typed, not for the end of the sync. Only
    // where the answer arrives is the first sync awaited as well.
    await typed;
    if (isLost) {
      await device.restart();
      await device.takeUp();
    } else await first;
    await sync();
    expect(conflicts()).toEqual([]);
    expect(await ordersAtOrg(`Id = '${KNOWN}'`)).toMatchObject([{ note: "Use the gate, then ring" }]);
  });

  it("what the server has made of a colleague's order comes back, also where this sync has fetched it before", async () => {
    passSeconds();
    await device.sync();
    const colleagues = await ordersAtOrg("OwnerId = '005000000000003AAA'");
    // An order of a colleague that this device doesn't have yet.
    const { Id, note } = colleagues.find((order) => ordersHere(`Id = '${order.Id}'`).length === 0)!;
    // Written straight into the table and not through `device.save`, so that it doesn't count as
    // the technician's work.
    device.device.run(insertInto<string>(ORDER, { Id, ZAVAZ__Visit_Note__c: note })); // it lacks everything else
    const { technician } = device.device;
    const { post } = technician;
    technician.post = (path, body, headers) =>
      post<never>(path, String(body).replace("Use the gate ", "Use the gate"), headers);
    await device.save(ORDER, { Id, ZAVAZ__Visit_Note__c: "Use the gate " });
    await device.sync([...structuredClone(UPLOAD), ["SyncFetchUpdatedRecords"]]);
    expect(ordersHere(`Id = '${Id}'`)).toMatchObject([{ note: "Use the gate" }]);
  });

  it("a new record stays with the one that the technician has chosen last", async () => {
    const newOrder = () => device.save(ORDER, { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__City__c: "Hamar" });
    const [first, last] = [await newOrder(), await newOrder()];
    const line = await device.save(LINE, { ZAVAZ__Service_Order__c: first, ZAVAZ__Line_Type__c: "Parts" });
    const { responseHandler: handle } = SyncPutInsert.prototype;
    // A `function` and not an arrow, because the real handler needs the step as `this`. The line
    // moves to the other order after the server has answered, but before the answer is processed.
    vi.spyOn(SyncPutInsert.prototype, "responseHandler").mockImplementationOnce(async function (
      this: SyncPutInsert,
      ...answer
    ) {
      await device.save(LINE, { Id: line, ZAVAZ__Service_Order__c: last });
      return handle.apply(this, answer);
    });
    await device.sync();
    const { [line]: Id, [last]: chosen } = SyncData.getOpenRecordRemoteIds();
    // The line may be stored under its old or its new id. Looking for both also reveals a second
    // copy.
    const lines = device.read(`SELECT ZAVAZ__Service_Order__c AS chosen FROM ${LINE} WHERE Id IN ('${line}', '${Id}')`);
    expect(lines).toEqual([{ chosen }]);
  });

  it("a new line is gone here, too, where the org's own code adds it to another one", async () => {
    const ofOrder = `FROM ${LINE} WHERE ZAVAZ__Service_Order__c = '${KNOWN}'`;
    const [known] = device.read<{ Id: string }>(`SELECT Id ${ofOrder} ORDER BY Id`);
    org.ownCode.push(({ object, record, before, crm }) => {
      // Only new lines are merged. The update of the known line below comes with a `before` and
      // passes.
      if (object !== LINE || before) return undefined;
      return () => {
        crm.update(known!.Id, { ZAVAZ__Work_Description__c: record["ZAVAZ__Work_Description__c"] });
        crm.remove(record.Id, { isTakenBack: true });
      };
    });
    const part = { ZAVAZ__Line_Type__c: "Parts", ZAVAZ__Work_Description__c: "One more seal" };
    await device.save(LINE, { ZAVAZ__Service_Order__c: KNOWN, ...part }, KNOWN);
    await device.sync([...structuredClone(UPLOAD), ["SyncFetchUpdatedRecords"]]);
    const seals = device.read(`SELECT Id ${ofOrder} AND ZAVAZ__Work_Description__c = 'One more seal'`);
    // The text is found on the known line alone, so the line that was typed here has gone.
    expect(seals).toEqual([known]);
  });

  it("a new record that is deleted on its way doesn't come back", async () => {
    const linesHere = () =>
      device.read(`SELECT Id FROM ${LINE} WHERE ZAVAZ__Service_Order__c = '${KNOWN}' ORDER BY Id`);
    const before = linesHere();
    const line = await device.save(LINE, { ZAVAZ__Service_Order__c: KNOWN, ZAVAZ__Line_Type__c: "Parts" }, KNOWN);
    await duringSync(() => device.delete(line));
    expect(linesHere()).toEqual(before);
    await device.sync();
    // A second device that starts from the org shows that the line is gone there, too, and not
    // merely hidden on the first.
    const fresh = await WorkingDevice.start(org, "phone");
    expect(fresh.read(`SELECT Id FROM ${LINE} WHERE ZAVAZ__Service_Order__c = '${KNOWN}' ORDER BY Id`)).toEqual(before);
    fresh.stop();
  });

  it("a new record that is deleted on its way, and saved on a page that was open, arrives as it was saved", async () => {
    const Id = await device.save(ORDER, { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__City__c: "Hamar" });
    // The second save brings only the note. The city has to come from the first one, and "Hamar"
    // from before the deletion must not return.
    await duringSync(async () => {
      await device.delete(Id);
      await device.save(ORDER, { Id, ZAVAZ__Company__c: CUSTOMER, ZAVAZ__City__c: "Narvik" });
      await device.save(ORDER, { Id, ZAVAZ__Visit_Note__c: "Ring first" });
    });
    await device.sync();
    const saved = [{ city: "Narvik", note: "Ring first" }];
    expect(await ordersAtOrg("ZAVAZ__City__c IN ('Hamar', 'Narvik')")).toMatchObject(saved);
    expect(ordersHere("ZAVAZ__City__c IN ('Hamar', 'Narvik')")).toMatchObject(saved);
  });

  it("a new record that is deleted and saved again arrives as it was saved, even if the org has got it before", async () => {
    const isCity = "ZAVAZ__City__c IN ('Hamar', 'Narvik')";
    const Id = await device.save(ORDER, { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__City__c: "Hamar" });
    // The org stores the order, but the device doesn't hear of it, however often it tries during
    // this test.
    org.switches.mishaps.push({ kind: "answer lost", on: "PUT_INSERT", times: 100 });
    // Not awaited: the test has to go on while the sync is still trying, and stops it once the org
    // has the order.
    void device.sync();
    await expect.poll(() => ordersAtOrg(isCity)).toHaveLength(1);
    device.device.manager.stopSync(true);
    // The stopped sync must have ended before the record is deleted, or it could still write in
    // between.
    await device.device.comeToRest();
    org.switches.mishaps.length = 0;
    await device.delete(Id);
    await device.save(ORDER, { Id, ZAVAZ__Company__c: CUSTOMER, ZAVAZ__City__c: "Narvik" });
    await device.sync();
    // Exactly one order: the "Hamar" that the org had already stored must not remain beside
    // "Narvik".
    expect(await ordersAtOrg(isCity)).toMatchObject([{ city: "Narvik" }]);
    expect(ordersHere(isCity)).toMatchObject([{ city: "Narvik" }]);
  });
});
