/*
 * Checks what validating the local metadata makes of a device that is complete, damaged, outdated
 * or full. Before each test a fresh org and device start, and the device gets its tables and one
 * field row. A test then spoils the database with SQL, runs the validation, and reads the tables
 * back to see what was rebuilt, kept or refused.
 */
import { afterEach, beforeEach, expect, it } from "vitest";
import { emptyDevice } from "#modules/com.tarvonel.client.offline.sal.model/src/testing/empty-device";
import { insertInto } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import {
  CHANGED,
  CHANGED_AND_DELETED,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/notices";
import { type Org, startOrg } from "#org/org";
import { SyncDevice } from "../testing/sync-device.ts";

let org: Org;
let device: SyncDevice;

beforeEach(async () => {
  org = await startOrg();
  device = await SyncDevice.start(org);
  for (const statement of emptyDevice()) device.run(statement);
  // The configuration counts as complete only while SFObjectField and SFObjectDescribe both hold a
  // row.
  device.run(insertInto("SFObjectField", { local_id: 1, api_name: "Name" }));
});
afterEach(async () => {
  device.stop();
  await org.stop();
});

const columnsOf = (table: string) =>
  device.read<{ name: string }>(`SELECT name FROM pragma_table_info('${table}')`).map(({ name }) => name);

/** Leaves the log in the form of an earlier version of the application. */
function makeOld(): void {
  device.run("DROP TABLE ClientSyncLog");
  // The missing columns, such as new_values, are what make this table outdated. A surplus column
  // like old_column would not trigger an upgrade by itself.
  device.run("CREATE TABLE ClientSyncLog (Id VARCHAR, operation VARCHAR, old_column VARCHAR)");
  device.run("INSERT INTO ClientSyncLog VALUES ('a0W1', 'update', '')");
}

it.each<[string, string | undefined, boolean]>([
  ["a complete device", undefined, true],
  ["a device without a table that it needs", "DROP TABLE QuillsheetSignature", true],
  ["a device that knows no object", "DELETE FROM SFObjectDescribe", false],
  ["a device without a table that the server fills", "DROP TABLE SFWizard", false],
  ["a device whose fields are missing", "DELETE FROM SFObjectField", false],
])("judges %s", async (_, damage, isValid) => {
  if (damage) device.run(damage);
  expect(await device.manager.validateLocalMetadata()).toBe(isValid);
  // Holds even where the verdict is false, because missing tables are created before the
  // configuration is judged.
  expect(columnsOf("QuillsheetSignature")).toContain("Id");
});

it("gives tables their new columns, and keeps what they hold", async () => {
  makeOld();
  device.run(insertInto("RecentItems", { RecordId: "a0W3", ObjectName: "Account" }));
  device.run("ALTER TABLE RecentItems DROP COLUMN Type");
  device.run(insertInto("ClientSuccSyncLog", { Id: "a0W2", operation: "update", change_type: "server" }));
  expect(await device.manager.validateLocalMetadata()).toBe(true);
  expect(device.read("SELECT Id FROM ClientSuccSyncLog")).toEqual([]); // the technician hasn't typed that
  expect(device.read("SELECT Id, operation, new_values FROM ClientSyncLog")).toEqual([
    { Id: "a0W1", operation: "update", new_values: null },
  ]);
  // The table is rebuilt from its schema, so a column that the schema lacks disappears.
  expect(columnsOf("ClientSyncLog")).not.toContain("old_column");
  expect(device.read("SELECT RecordId, ObjectName, Type FROM RecentItems")).toEqual([
    { RecordId: "a0W3", ObjectName: "Account", Type: null },
  ]);
});

it("knows questions again that an earlier version has stored in the technician's language", async () => {
  // The first translation is the beginning of the second. Replacing the shorter one first would
  // turn the second message into the code of the first, followed by ", wo nichts ist (WO-1)".
  const notices = [
    ["Somebody has changed this record", "Jemand war hier", CHANGED],
    ["Somebody has changed this record, which you have deleted", "Jemand war hier, wo nichts ist", CHANGED_AND_DELETED],
  ] as const;
  for (const [tag_id, value, Id] of notices) {
    device.run(insertInto("MobileDeviceTags", { tag_id, value }));
    device.run(insertInto("ClientSyncConflict", { Id, error_message: `${value} (WO-1)` }));
  }
  await device.manager.validateLocalMetadata();
  const stored = device.read<{ Id: string; text: string }>("SELECT Id, error_message AS text FROM ClientSyncConflict");
  expect(stored).toEqual(notices.map(([, , code]) => ({ Id: code, text: `${code} (WO-1)` })));
});

it("loses nothing when the disk is full", async () => {
  makeOld();
  // an earlier version has stored these notices in translation, which takes less room
  device.run(insertInto("MobileDeviceTags", { tag_id: "There it waits for other new records.", value: "Leer." }));
  device.run(insertInto("ClientSyncConflict", { Id: "a0W1", error_message: "Leer.".repeat(1000) }));
  // SQLite doesn't go below the present size, so this freezes the file as it is. It has to come
  // after the inserts, which may still need new pages.
  device.run("PRAGMA max_page_count = 1"); // it cannot grow any more
  // A failed upgrade is only logged, and the old tables still satisfy the check for completeness.
  expect(await device.manager.validateLocalMetadata()).toBe(true);
  // The old column shows that the former table was never swapped out.
  expect(columnsOf("ClientSyncLog")).toContain("old_column");
  expect(device.read("SELECT Id, operation FROM ClientSyncLog")).toEqual([{ Id: "a0W1", operation: "update" }]);
});
