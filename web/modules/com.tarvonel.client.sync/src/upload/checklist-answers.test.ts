/*
 * Checks how answers kept as JSON in a single field are merged when a technician and a colleague
 * change the same record. Each test seeds a row on a tablet, saves the technician's answers there,
 * lets the office change the record in the org and then syncs or saves. Different questions have
 * to be combined; different answers to the same question have to end as a conflict row. Several
 * tests depend on a save falling in the middle of a sync, so their order of steps matters.
 */
import { expect, it, onTestFinished, vi } from "vitest";
import { Data } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { insertInto, update } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { findConflicts } from "../sync-step/server-changes.ts";
import { atNextCall } from "../testing/at-next-call.ts";
import { Office } from "../testing/office.ts";
import { CHECKLIST, office, org } from "./testing/org-and-device.ts";
import { WorkingDevice } from "./testing/working-device.ts";

// With spy the module keeps its real behaviour, but its functions become mocks, so that a test
// below can step in at a call of findConflicts.
vi.mock(import("../sync-step/server-changes.ts"), { spy: true });

it.each<[string, string, string, string, (given: Record<string, string>) => object]>([
  [
    "their answers in a checklist",
    "ZAVAZ__Checklist__c",
    "a5C000000000001EAA",
    "ZAVAZ__ChecklistJSON__c",
    (given) => given,
  ],
  [
    "what they have measured at a machine",
    "ZAVAZ__SM_IB_Attributes_Template_Instance__c",
    "a6I000000000001EAA",
    "ZAVAZ__SM_Attr_Payload__c",
    (given) => {
      // Measurements are a list of labelled values, not a plain map: { Q7: "Mine" } becomes one
      // attribute with label Q7 and defaultValue Mine.
      const technicalAttributes = Object.entries(given).map(([label, defaultValue]) => ({ label, defaultValue }));
      return { fields: [{ title: "Operation", technicalAttributes }] };
    },
  ],
])(
  "leaves others %s where the technician insists on one, also where whole records go up",
  async (_, object, Id, field, textOf) => {
    const tablet = await WorkingDevice.start(org, "second", [object]);
    const colleague = await Office.open(org);
    const answers = (given: Record<string, string>) => ({ Id, [field]: JSON.stringify(textOf(given)) });
    const known = { ...answers({ Q7: "Before" }), CreatedDate: "2026-01-05 08:00:00" };
    // Writes the row straight into the tablet's database as the state known before the edit, so
    // that Before is what both sides started from.
    tablet.device.run(insertInto<string>(object, known));
    await tablet.save(object, answers({ Q7: "Mine" }));
    await colleague.change(object, answers({ Q7: "Theirs" }));
    await tablet.sync();
    // The first sync has left a conflict on Q7. This is the technician's decision to keep their
    // own answer.
    tablet.device.run("UPDATE ClientSyncConflict SET override_flag = 'CLIENT_OVERRIDE' WHERE error_type = 'conflict'");
    // Comes after the decision, so the tablet hasn't seen Q8 when it insists on Q7. Sending the
    // whole field as it stands on the tablet would wipe Q8 out.
    await colleague.change(object, answers({ Q7: "Theirs", Q8: "Later" }));
    // at first the device can't read which changes have to be merged with those of others
    for (const refused of ["WHERE operation = 'update' EXCEPT", undefined]) {
      // The first round refuses the statement containing this text, and the second, with
      // undefined, lifts the refusal. The merge must come out right after both.
      tablet.device.refused = refused;
      await tablet.sync();
    }
    const q = `SELECT ${field} FROM ${object} WHERE Id = '${Id}'`;
    const path = `/services/data/v60.0/query?${new URLSearchParams({ q })}`;
    const { records } = (await office.get<{ records: Record<string, string>[] }>(path)).body;
    expect(JSON.parse(records[0]![field]!)).toMatchObject(textOf({ Q7: "Mine", Q8: "Later" }));
    tablet.stop();
  },
);

it.each([true, false])(
  "brings answers to different questions of a checklist together, and asks nobody about them (field merge: %s)",
  async (isMerging) => {
    const tablet = await WorkingDevice.start(org, "second", [CHECKLIST]);
    onTestFinished(() => tablet.stop());
    tablet.set("IPAD018_SET016", String(isMerging));
    const [Id, field] = ["a5C000000000001EAA", "ZAVAZ__ChecklistJSON__c"];
    const answers = (given: Record<string, string>) => ({ Id, [field]: JSON.stringify(given) });
    tablet.device.run(insertInto<string>(CHECKLIST, { ...answers({ Q7: "" }), CreatedDate: "2026-01-05 08:00:00" }));
    await tablet.save(CHECKLIST, answers({ Q7: "Mine" }));
    await (await Office.open(org)).change(CHECKLIST, answers({ Q7: "", Q8: "Theirs" }));
    await tablet.sync();
    // Neither a pending change nor a conflict may remain: Q7 was changed only here and Q8 only at
    // the office.
    expect(tablet.read("SELECT Id FROM ClientSyncLog UNION SELECT Id FROM ClientSyncConflict")).toEqual([]);
    const [checklist] = await office.query(`SELECT ${field} FROM ${CHECKLIST} WHERE Id = '${Id}'`);
    expect(JSON.parse(String(checklist![field]))).toEqual({ Q7: "Mine", Q8: "Theirs" });
  },
);

it("asks about an answer that is just being saved when a colleague's answer to the same question arrives", async () => {
  const tablet = await WorkingDevice.start(org, "second", [CHECKLIST]);
  onTestFinished(() => tablet.stop());
  const [Id, field] = ["a5C000000000001EAA", "ZAVAZ__ChecklistJSON__c"];
  const answers = (given: Record<string, string>) => ({ Id, [field]: JSON.stringify(given) });
  const known = { ...answers({ Q6: "", Q7: "" }), CreatedDate: "2026-01-05 08:00:00" };
  tablet.device.run(insertInto<string>(CHECKLIST, known));
  await tablet.save(CHECKLIST, answers({ Q6: "Earlier", Q7: "" }));
  await (await Office.open(org)).change(CHECKLIST, answers({ Q6: "", Q7: "Theirs" }));
  // Taken before the spy is installed, so that the delayed version below can call the real
  // function and not itself.
  const { writeSyncRecords } = Data;
  vi.spyOn(Data, "writeSyncRecords").mockImplementationOnce((...changes) => {
    // Holds back the logging of the change, so that the merge runs while the save is still under
    // way.
    const merging = tablet.device.letPass(5, () => false);
    return merging.then(() => writeSyncRecords.apply(Data, changes)) as never;
  });
  let saving: Promise<unknown> | undefined;
  // Starts the second save just before the merge and deliberately doesn't await it there. The save
  // has to overlap with the merge, and is awaited only after the sync.
  atNextCall(findConflicts, "SyncFetchUntoldChanges", async (merge) => {
    saving = tablet.save(CHECKLIST, answers({ Q6: "Earlier", Q7: "Mine" }));
    await tablet.device.letPass(1, () => false);
    return merge();
  });
  await tablet.sync();
  await saving;
  const [checklist] = tablet.read<Record<string, string>>(`SELECT ${field} FROM ${CHECKLIST} WHERE Id = '${Id}'`);
  expect(JSON.parse(checklist![field]!)).toEqual({ Q6: "Earlier", Q7: "Mine" });
  // The empty flag means that the conflict is there but nobody has decided it yet, while the
  // technician's own answer stays on the tablet.
  expect(tablet.read("SELECT Id, override_flag FROM ClientSyncConflict")).toEqual([{ Id, override_flag: "" }]);
});

// The technician always answers Q6 with Mine on a page opened when both answers were empty. Only a
// different answer to Q6 is a dispute; the same answer, or one to Q7, is not.
it.each([
  { theirs: { Q6: "Theirs", Q7: "" }, isAsked: true },
  { theirs: { Q6: "Mine", Q7: "" }, isAsked: false },
  { theirs: { Q6: "", Q7: "Theirs" }, isAsked: false },
])("asks about an answer if a sync has brought $theirs since the checklist was opened", async ({ theirs, isAsked }) => {
  const tablet = await WorkingDevice.start(org, "second", [CHECKLIST]);
  onTestFinished(() => tablet.stop());
  const [Id, field] = ["a5C000000000001EAA", "ZAVAZ__ChecklistJSON__c"];
  const before = { Id, [field]: JSON.stringify({ Q6: "", Q7: "" }), LastModifiedDate: "2026-01-05 08:00:00" };
  tablet.device.run(insertInto<string>(CHECKLIST, before));
  // Has to be read before the update below, so that the page still holds the empty answers when it
  // is saved.
  const page = await Data.getRecord({ Id });
  const after = { [field]: JSON.stringify(theirs), LastModifiedDate: "2026-01-05 09:00:00" };
  tablet.device.run(update<string>(CHECKLIST, after, { Id }));
  page.setValue("ChecklistJSON", JSON.stringify({ Q6: "Mine", Q7: "" }));
  await page.writeRecord();
  // Only the colleague's answer to the disputed question is recorded, without Q7.
  const disputed = JSON.stringify({ [field]: { Q6: "Theirs" } });
  expect(tablet.read("SELECT Id, disputed FROM ClientSyncConflict")).toEqual(isAsked ? [{ Id, disputed }] : []);
  const [{ [field]: text } = {}] = tablet.read<Record<string, string>>(`SELECT ${field} FROM ${CHECKLIST}`);
  // With Q7 answered by the colleague, the row ends as Q6 Mine and Q7 Theirs, so the outdated page
  // doesn't blank Q7.
  expect(JSON.parse(text!)).toEqual({ ...theirs, Q6: "Mine" });
});

it("asks about an answer that is saved while the technician's last word on another answer goes up", async () => {
  const tablet = await WorkingDevice.start(org, "second", [CHECKLIST]);
  onTestFinished(() => tablet.stop());
  tablet.set("IPAD018_SET016", "true");
  const colleague = await Office.open(org);
  const [Id, field] = ["a5C000000000001EAA", "ZAVAZ__ChecklistJSON__c"];
  const answers = (given: Record<string, string>) => ({ Id, [field]: JSON.stringify(given) });
  tablet.device.run(
    insertInto<string>(CHECKLIST, { ...answers({ Q6: "", Q7: "" }), CreatedDate: "2026-01-05 08:00:00" }),
  );
  await tablet.save(CHECKLIST, answers({ Q6: "Mine", Q7: "" }));
  await colleague.change(CHECKLIST, answers({ Q6: "Theirs", Q7: "" }));
  await tablet.sync();
  tablet.device.run("UPDATE ClientSyncConflict SET override_flag = 'CLIENT_OVERRIDE'");
  // Opened before the colleague answers Q7, so this page knows Q7 only as empty and its save is a
  // second, undecided dispute.
  const page = await Data.getRecord({ Id });
  page.setValue("ChecklistJSON", JSON.stringify({ Q6: "Mine", Q7: "Mine" }));
  await colleague.change(CHECKLIST, answers({ Q6: "Theirs", Q7: "Theirs" }));
  const { technician } = tablet.device;
  const { post } = technician;
  let saving: Promise<void> | undefined;
  const save = async () => {
    const { change } = await page.writeRecord();
    await Data.writeSyncRecords([], [change!]);
  };
  technician.post = async (path, body, headers) => {
    // The save starts when the first update is about to leave. Its body already exists by then, so
    // the new Q7 isn't in it. The assignment happens once, so later updates don't save again, but
    // every post waits until the save is done.
    if (String(body).includes('"PUT_UPDATE"')) saving ??= save();
    await saving;
    return post<never>(path, body, headers);
  };
  for (const _ of [1, 2]) await tablet.sync();
  const [checklist] = await office.query(`SELECT ${field} FROM ${CHECKLIST} WHERE Id = '${Id}'`);
  // The decision on Q6 has reached the office, but Q7 keeps the colleague's answer there, because
  // the decision was made before the technician answered Q7. That question stays open as an
  // undecided conflict.
  expect(JSON.parse(String(checklist![field]))).toEqual({ Q6: "Mine", Q7: "Theirs" });
  expect(tablet.read("SELECT Id, override_flag FROM ClientSyncConflict")).toEqual([{ Id, override_flag: "" }]);
});
