/*
 * Sends accesses through `AddRecents` to a test device and checks what its `RecentItems` table
 * then holds and what `GetRecents` answers. Each test gets a new device and a clock at minute 0.
 * Since `come` moves that clock, the order of the calls fixes the timestamps that the expectations
 * quote.
 */
import { afterEach, beforeEach, expect, it } from "vitest";
import { ask } from "#modules/com.tarvonel.client.mvc/src/testing/ask";
import { TestDevice } from "../testing/device.ts";
import { addOpenRecordRemoteId } from "../utils/sync-data/open-records.ts";
import { AddRecents } from "./add-recents.ts";
import { GetRecents } from "./get-recents.ts";
import type { Access, RecentAccess } from "./requests.ts";

const ORDER = "ZAVAZ__Service_Order__c";

let device: TestDevice;
let minute: number;

beforeEach(async () => {
  device = await TestDevice.start();
  minute = 0;
});
afterEach(() => device.stop());

/** Notes an access, each time a minute after the previous one. */
async function come(type: Access, recordId: string, objectName = ORDER): Promise<void> {
  // The first call of a test gets 00:00, the second 00:01. A test can make at most 60 calls before
  // the minutes stop being valid.
  const lastAccessed = `2026-01-01 00:${String(minute++).padStart(2, "0")}:00`;
  await ask(AddRecents, { recordId, objectName, lastAccessed, nameField: "Name", type });
}

/**
 * In no fixed order, so expectations may only test which ids are contained.
 */
const remembered = () =>
  device.read<{ RecordId: string }>("SELECT RecordId FROM RecentItems").map(({ RecordId }) => RecordId);
const kinds = () => device.read("SELECT RecordId, Type, LastAccessed FROM RecentItems ORDER BY RecordId");

it("keeps a created record among the created, and of others the latest access", async () => {
  await come("CREATE", "a0W1");
  await come("EDIT", "a0W1");
  await come("EDIT", "a0W2");
  await come("VIEW", "a0W2");
  await come("VIEW", "a0W3");
  // Asked directly, so it uses up no minute: the CREATE below still comes at 00:05.
  await ask(AddRecents, { recordId: "a0W3" } as RecentAccess); // another module may forget the rest
  await come("CREATE", "a0W3");
  expect(kinds()).toEqual([
    { RecordId: "a0W1", Type: "CREATE", LastAccessed: "2026-01-01 00:01:00" },
    { RecordId: "a0W2", Type: "VIEW", LastAccessed: "2026-01-01 00:03:00" },
    { RecordId: "a0W3", Type: "CREATE", LastAccessed: "2026-01-01 00:05:00" },
  ]);
});

it("forgets the oldest of 25, apart for each object and for created records", async () => {
  await come("CREATE", "a0W-created");
  await come("VIEW", "001-other", "Account");
  for (let number = 0; number < 26; number++) await come("VIEW", `a0W${number}`);
  // Of the 26 views of orders 25 stay. The created order and the account don't count towards them,
  // which makes 27.
  expect(remembered()).toHaveLength(27);
  expect(remembered()).toEqual(expect.arrayContaining(["a0W-created", "001-other", "a0W1", "a0W25"]));
  expect(remembered()).not.toContain("a0W0");
});

it("lists what is still there by its name, also when its id or its object's table has changed", async () => {
  // Contains the quote characters of both SQL texts and SQL names, and must come back unchanged.
  const Name = "O'Neill `Mill`";
  device.fill("Account", [{ Id: "001-1", Name }]);
  device.fill(ORDER, [{ Id: "a0W-server", Name: "WO-1" }]);
  await come("VIEW", "001-1", "Account");
  await come("VIEW", "a0W-gone");
  await come("VIEW", "x'; DROP TABLE Account; --", "Gone__c");
  device.fill("Contact", [{ Id: "003-1", Name: "Hidden since" }]);
  // The contact's row stays, but without its describe the list below has to leave it out.
  device.run("DELETE FROM SFObjectDescribe WHERE object_name = 'Contact'");
  await come("VIEW", "003-1", "Contact");
  const strange = {
    recordId: "001-2",
    objectName: "Account",
    lastAccessed: "2025-01-01 00:00:00",
    type: "VIEW",
  } as const;
  // No account "001-2" exists, and no minute passes, so the next access is at 00:04.
  await ask(AddRecents, { ...strange, nameField: "Nonsense" });
  await come("CREATE", "a0W-local");
  addOpenRecordRemoteId("a0W-local", "a0W-server"); // the sync has just uploaded the record

  const created = { RecordId: "a0W-server", Type: "CREATE", LastAccessed: "2026-01-01 00:04:00", NameField: "WO-1" };
  const viewed = { RecordId: "001-1", Type: "VIEW", LastAccessed: "2026-01-01 00:00:00", NameField: Name };
  const { allRecords, createdRecords } = await ask(GetRecents, {});
  // Compared as entries because `toEqual` ignores the order of an object's keys. Orders lead with
  // 00:04 against 00:00.
  expect(Object.entries(allRecords)).toEqual([
    [ORDER, { label: ORDER, data: [created] }],
    ["Account", { label: "Account", data: [viewed] }],
  ]);
  expect(createdRecords).toEqual({ [ORDER]: { label: ORDER, data: [created] } });

  // An order without a name is listed with its customer, here the name of account "001-1".
  device.fill(ORDER, [{ Id: "a0W-new", Name: "", ZAVAZ__Company__c: "001-1" }]);
  await come("CREATE", "a0W-new");
  const [newest] = (await ask(GetRecents, {})).createdRecords[ORDER]!.data;
  expect(newest).toMatchObject({ NameField: "", customer: Name });

  // Without the table the answer is empty, not an error.
  device.run("DROP TABLE RecentItems");
  expect(await ask(GetRecents, {})).toEqual({ allRecords: {}, createdRecords: {} });
});
