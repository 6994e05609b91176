/*
 * Exercises the task engine and the task requests against a test org and a technician's device
 * with an SQL database. The org, device and engine are started once and shared, and the engine
 * reads the tasks anew before each test. Between tests the sync log, the refusal and the alert
 * mock are reset, but changes to the Task table stay. The order therefore matters: the last test
 * drops a column that the earlier ones need.
 */
import { afterAll, afterEach, beforeAll, beforeEach, expect, it, vi } from "vitest";
import { type Manifest, Module } from "#lib/core";
import { KLOR } from "#lib/utils";
import type { Application } from "#modules/com.tarvonel.client.dpxconsole/src/impl/application";
import { Technician } from "#modules/com.tarvonel.client.dpxdelivery/src/testing/technician";
import { type Ask, request } from "#modules/com.tarvonel.client.mvc/src/api";
import type { Task } from "#modules/com.tarvonel.client.offline.sal.model/src/tasksoperations";
import { shareDescribe } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";
import { type Org, startOrg } from "#org/org";
import manifest from "../manifest/module.json" with { type: "json" };
import { DeliveryEngineImpl } from "./engine.ts";
import "./module.ts";

/**
 * The four ids differ in one digit: SEALS ends in 1EAA, STOCK in 4EAA.
 */
const [SEALS, RETURN, CALL, STOCK] = [1, 2, 3, 4].map((number) => `00T00000000000${number}EAA`) as string[];
const TECHNICIAN = "005000000000001AAA";

const alert = vi.fn();
let org: Org;
let technician: Technician;
let engine: DeliveryEngineImpl;

beforeAll(async () => {
  vi.stubGlobal("alert", alert);
  org = await startOrg();
  technician = await Technician.start(org);
  new Module(KLOR.getClient(), manifest as Manifest).resolveDefinitions();
  engine = new DeliveryEngineImpl();
  await engine.initAsync({ handler: () => {} });
});
beforeEach(() => engine.run());
// Runs after a failed test as well, so a refusal set in one test can't make the next one fail.
afterEach(() => {
  technician.device.refused = undefined;
  technician.device.run("DELETE FROM ClientSyncLog");
  alert.mockClear();
});
afterAll(async () => {
  await technician.stop();
  await org.stop();
});

const manage = (ask: Ask<"TASKS.MANAGE_TASK">) => request(engine, "TASKS.MANAGE_TASK", ask);
/**
 * Looks in the model of the last run, not in the database, so a later change to the table doesn't
 * show here. An unknown id gives undefined in spite of the type.
 */
const listed = (id?: string) => (engine.getMetaModel()!.getData() as Task[]).find(({ Id }) => Id === id)!;
const stored = (id?: string) => technician.device.read(`SELECT * FROM Task WHERE Id = '${id}'`)[0];
const logged = () =>
  technician.device.read<{ new_values: string }>("SELECT Id, operation, new_values FROM ClientSyncLog");

/** Saves the task in the editor, with one thing changed. */
function edit(record: Task, change: Partial<Ask<"TASKS.MANAGE_TASK">> = {}) {
  // The editor sends its three fields whether or not they were changed; the change is spread last
  // and so wins over the record's own value.
  const { Subject, ActivityDate, Priority } = record;
  const input = { description: Subject!, date: ActivityDate!, priority: Priority! };
  return manage({ type: "edit", record, ...input, ...change } as Ask<"TASKS.MANAGE_TASK">);
}

it("changes nothing but what the technician has changed, and takes the task over", async () => {
  const opened = listed(SEALS);
  const others = "Subject = 'Order ten', Priority = 'Low', OwnerId = '005000000000002AAA'";
  // The opened record is now out of date: the edit below still sends the old subject and priority
  // along with the new date. Comparing those with the stored row would wrongly undo the sync.
  technician.device.run(`UPDATE Task SET ${others} WHERE Id = '${SEALS}'`); // a sync, while it was open
  const answer = await edit(opened, { date: "2026-03-29" });
  const expected = { Subject: "Order ten", Priority: "Low", ActivityDate: "2026-03-29" };
  expect(answer).toMatchObject(expected);
  expect(stored(SEALS)).toMatchObject({ ...expected, OwnerId: TECHNICIAN });
  // Subject and Priority are missing because the technician left them alone. OwnerId is there
  // because the sync had given the task to 002 and the edit takes it back.
  expect(logged().map(({ new_values }) => JSON.parse(new_values))).toEqual([
    { Id: SEALS, ActivityDate: "2026-03-29", OwnerId: TECHNICIAN },
  ]);
});

it("tells the server nothing of an edit without a change, nor of a task that it never had", async () => {
  // Answers with the task although nothing changed. The log check further down, which finds a
  // single insert, also proves that this edit logged nothing.
  expect(await edit(listed(CALL))).toMatchObject({ Id: CALL });
  const input = { description: 'It\'s "typed" in error', date: "2026-03-29", priority: "Normal" };
  const { Id } = await manage({ type: "new", ...input });
  expect(Id).toMatch(/^00T_local_\d+_\d+$/);
  expect(stored(Id)).toMatchObject({ Subject: input.description, OwnerId: TECHNICIAN });
  expect(logged()).toMatchObject([{ Id, operation: "insert" }]);
  expect(await manage({ type: "delete", recordId: Id })).toMatchObject({ Id, objectName: "Task" });
  // Polled, since the log may be emptied after the delete has already answered. The insert has to
  // vanish with the task, or the server would be sent a record that no longer exists.
  await expect.poll(logged).toEqual([]);
});

it("brings no task back that the office has deleted while it was open", async () => {
  const gone = listed(RETURN);
  technician.device.run(`DELETE FROM Task WHERE Id = '${RETURN}'`); // by a sync
  // The opened copy still has all its fields, so a careless save could insert the row again.
  // Expected are a rejection, one alert, no row and no log entry.
  await expect(edit(gone, { description: "Return both" })).rejects.toBeDefined();
  expect(alert.mock.calls).toEqual([["Create/Update Task Failed!"]]);
  expect([stored(RETURN), logged()]).toEqual([undefined, []]);
});

it("says what could not be stored, and leaves it as it was", async () => {
  const before = stored(STOCK);
  // With this note refused, the edit and the delete must both fail as a whole: the row stays equal
  // to the one read before, and the log stays empty.
  technician.device.refused = "ClientWriteIntent"; // every write leaves its note there
  await expect(edit(listed(STOCK), { description: "Count" })).rejects.toBeDefined();
  await expect(manage({ type: "delete", recordId: STOCK! })).rejects.toBeDefined();
  expect(stored(STOCK)).toEqual(before);
  expect(logged()).toEqual([]);
  const failure = "Create/Update Task Failed!";
  expect(alert.mock.calls).toEqual([[failure], ["deleteRecord on Task failed!"]]);
});

it("keeps a task that the technician may not delete, and says why", async () => {
  await shareDescribe("Task"); // the first to read it gets a copy
  const describe = await shareDescribe("Task");
  // Changes the shared describe itself, so later requests would see it too; it is set back right
  // after the delete has been tried.
  Object.assign(describe, { deletable: false });
  await expect(manage({ type: "delete", recordId: STOCK! })).rejects.toBeDefined();
  Object.assign(describe, { deletable: true });
  expect(alert.mock.lastCall).toEqual(["Only the office can delete this."]);
  expect(technician.device.read(`SELECT Id FROM Task WHERE Id = '${STOCK}'`)).toHaveLength(1);
});

it("lists tasks by subject where none has a day, and says when they can't be read", async () => {
  const notices = technician.device.application as unknown as Application;
  const showQuickMessage = vi.spyOn(notices.getApplicationQuickMessageHandler(), "showQuickMessage");
  technician.device.run("ALTER TABLE Task DROP COLUMN ActivityDate");
  await engine.run();
  const subjects = (engine.getMetaModel()!.getData() as Task[]).map(({ Subject }) => Subject);
  // Sorts a copy, because sort works in place and would otherwise compare the array with itself.
  expect(subjects).toEqual([...subjects].sort());
  expect(subjects).toContain("Clean tools");
  expect(showQuickMessage).not.toHaveBeenCalled();
  // The table still exists, so this failure is told, unlike a read on a device without the table.
  technician.device.refused = "FROM Task";
  await engine.run();
  expect(engine.getMetaModel()!.getData()).toBe(false);
  expect(showQuickMessage).toHaveBeenCalledOnce();
});
