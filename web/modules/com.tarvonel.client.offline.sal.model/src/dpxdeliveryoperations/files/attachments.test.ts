/*
 * Runs the operations for attaching, listing and deleting files against a test device, then
 * compares the rows in its database with the files in its folders. Each test starts with a fresh
 * device on which PHOTO is the file that gets picked, and with an empty list of announced records.
 * Several tests cut the power or drop a table halfway, since the rule behind most of this code is
 * that a file, its row and its waiting upload exist together or not at all.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { Service } from "#lib/core";
import { DatetimeUtil } from "#lib/datetimeutils";
import { KLOR } from "#lib/utils";
import { ask } from "#modules/com.tarvonel.client.mvc/src/testing/ask";
import {
  AttachFile,
  DeleteAttachments,
  ListAttachments,
  ListOutputDocAttachments,
} from "../../dpxdeliveryoperations.ts";
import { AttachmentNotificationService } from "../../impl/offline-services.ts";
import { TestDevice } from "../../testing/device.ts";
import { addOpenRecordRemoteId } from "../../utils/sync-data/open-records.ts";
import type { AttachmentEntry } from "../requests.ts";
import { deleteFilesOfLostPages, deleteFilesOfUnsaved } from "./delete-attachments.ts";

const ORDER = "a0W000000000001AAA";
/**
 * The name is awkward on purpose: the apostrophe would end a quoted SQL text, and only the part
 * after the last dot is the type. The content has 6 characters, hence the size 6 below.
 */
const PHOTO = { name: "Eve's pump.final.jpg", content: "pixels" };
/**
 * 25 × 1024 × 1024 bytes, the same number as the limit in AttachFile.
 */
const LIMIT = 26_214_400;

const notifications = new AttachmentNotificationService();
KLOR.getClient().registerService(
  new (class extends Service {
    /**
     * Hands out the one instance that the test listens to; with another instance, the
     * announcements wouldn't reach `changed`.
     */
    override getInstance = () => notifications;
  })(undefined as never, "com.tarvonel.client.attachmentnotifications", ""),
);

/** The records whose lists were reloaded. */
let changed: string[];
// Reads the variable at each event, so it goes on working when a test or beforeEach puts a new
// array there.
notifications.bind("ATTACHMENTS_CHANGED", ({ data }) => {
  changed.push((data as { request: { recordId: string } }).request.recordId);
});

let device: TestDevice;

beforeEach(async () => {
  device = await TestDevice.start();
  device.files.picked = PHOTO;
  // Dates in the tables are in UTC, so the lists show them two hours later.
  DatetimeUtil.setTimezoneOffset("+02:00");
  changed = [];
});
afterEach(() => {
  vi.useRealTimers();
  device.stop();
});

/**
 * A missing id becomes ORDER, but an empty one is passed on as it is. The table of failing files
 * below relies on both.
 */
const attach = (recordId = ORDER) => ask(AttachFile, { recordId });

/** Everything in the lists of the order's page. */
async function list(): Promise<AttachmentEntry[]> {
  // Files come first and reports after them, each list in its own order. A list that fails answers
  // undefined and counts as empty here.
  const lists = [ask(ListAttachments, { recordId: ORDER }), ask(ListOutputDocAttachments, { recordId: ORDER })];
  return (await Promise.all(lists)).flatMap((entries) => entries ?? []);
}

async function removeAll(): Promise<boolean> {
  return ask(DeleteAttachments, { recordId: ORDER, data: await list() });
}

function idsIn(...tables: string[]): string[] {
  const rows = tables.flatMap((table) => device.read<{ Id: string }>(`SELECT Id FROM ${table}`));
  return rows.map(({ Id }) => Id);
}

/** Repeats the work until it succeeds. Each time, the device gets through one more request before its power fails. */
async function pullThePlug(work: () => unknown, check: () => void): Promise<void> {
  // The first round allows no request at all, and each further round one more. A round is the last
  // one if its allowance didn't drop below zero. Rounds build on what the earlier ones left
  // behind, and the check runs after the restart, so it sees only what outlasted the power cut.
  for (let requests = 0, isDone = false; !isDone; requests++) {
    device.requestsLeft = requests;
    await Promise.allSettled([work()]);
    isDone = device.requestsLeft >= 0;
    device.restart();
    check();
  }
}

it("keeps a picked file with its record and its upload", async () => {
  // Only Date is faked, so timers still run. Month 4 is May, and 08:00 UTC is shown as 10:00.
  vi.useFakeTimers({ now: Date.UTC(2026, 4, 5, 8), toFake: ["Date"] });
  expect(await attach()).toBe(false);
  const [file] = await list();
  expect(file).toMatchObject({ name: PHOTO.name, type: "jpg", size: 6, author: "Ann", downloaded: "true" });
  expect(file!.last_modified).toBe("2026-05-05 10:00:00");
  expect(device.files.get(file!.file.getPath())).toBe(PHOTO.content);
  expect(device.read("SELECT Id, parent_id, record_type, operation FROM ClientSyncLog")).toEqual([
    { Id: file!.Id, parent_id: ORDER, record_type: "attachment", operation: "insert" },
  ]);
  expect(changed).toEqual([ORDER]);
});

it("has a picked file with its upload, or not at all, whenever the power goes", async () => {
  // After every cut, the uploads must belong to exactly the files that have rows, and each row's
  // path must lead to a copy.
  await pullThePlug(attach, () => {
    const files = device.read<{ Id: string; path: string }>("SELECT Id, file_path AS path FROM SFAttachments");
    expect(idsIn("ClientSyncLog")).toEqual(files.map(({ Id }) => Id));
    expect(files.filter(({ path }) => !device.files.has(path))).toEqual([]);
  });
  // The work ran several times, but only the last round got through. A second row would mean that
  // an interrupted round had left one.
  expect(idsIn("SFAttachments")).toHaveLength(1);
});

it("keeps a picked file with its order when the server gives that an id meanwhile", async () => {
  // Not awaited yet, so that the order gets its new id while the file is still being attached
  // under the old one.
  const attaching = attach("a0W_local_7_1");
  addOpenRecordRemoteId("a0W_local_7_1", ORDER);
  await attaching;
  expect(await list()).toHaveLength(1);
});

it("forgets a file that is picked for a new order while a sync takes the order away", async () => {
  const Id = "a0W_local_7_2";
  device.fill("ZAVAZ__Service_Order__c", [{ Id }]);
  // The trigger plays the sync: it takes the order away at the moment the file's row is written.
  // By then AttachFile has already seen the order as stored, so it looks again afterwards and
  // finds it gone.
  device.run("CREATE TRIGGER sync AFTER INSERT ON SFAttachments BEGIN DELETE FROM ZAVAZ__Service_Order__c; END");
  await attach(Id);
  expect([...device.files.keys(), ...idsIn("SFAttachments"), ...idsIn("ClientSyncLog")]).toEqual([]);
});

it.each([
  ["forgets the files of a new order that was never saved", false, deleteFilesOfUnsaved],
  ["keeps those of one that was", true, deleteFilesOfUnsaved],
  ["forgets the files of a new order that a power cut has ended", false, deleteFilesOfLostPages],
  ["keeps those of one that was saved before the power cut", true, deleteFilesOfLostPages],
])("%s", async (_, isSaved, giveUp) => {
  const Id = "a0W_local_8_1";
  await attach(Id);
  // The order is stored only after attaching. AttachFile found no stored order and so left the
  // file alone, as it does for a new record whose page is still open.
  if (isSaved) device.fill("ZAVAZ__Service_Order__c", [{ Id }]);
  // deleteFilesOfLostPages takes no id and ignores this one; it finds the record by the "local" in
  // the file's parent_id.
  await giveUp(Id);
  expect([idsIn("SFAttachments").length, idsIn("ClientSyncLog").length]).toEqual(isSaved ? [1, 1] : [0, 0]);
});

// Exactly the limit still passes; one byte more is refused in the next test.
it("takes a file of 25 MB", async () => {
  device.files.picked = { name: "visit.mp4", content: "x".repeat(LIMIT) };
  await attach();
  expect(await list()).toMatchObject([{ size: LIMIT }]);
});

// Where no reason is given, any rejection with an object will do. The empty record id fails before
// a file is picked; in the other cases the picked copy already exists and has to be deleted again.
it.each<[string, { recordId?: string; content?: string; without?: string; reason?: object }]>([
  [
    "that is too large",
    { content: "x".repeat(LIMIT + 1), reason: { fileSizeExceeded: true, fileSizeLimitName: "25MB" } },
  ],
  ["for a record that is not saved", { recordId: "" }],
  ["that the database can't take", { without: "SFAttachments" }],
  ["whose upload can't be noted", { without: "ClientSyncConflict" }],
])("leaves nothing of a file %s", async (_why, { recordId, content = "x", without, reason = {} }) => {
  device.files.picked = { name: "a.jpg", content };
  if (without) device.run(`DROP TABLE ${without}`);
  await expect(attach(recordId)).rejects.toMatchObject(reason);
  expect([...device.files.keys(), ...idsIn("ClientSyncLog")]).toEqual([]);
});

it("lists files with who made them, and reports until their PDFs are here, each from the latest on", async () => {
  const file = {
    parent_id: ORDER,
    file_path: "{DownloadDirectory}/1",
    downloaded: "false",
    content_length: "7",
  } as const;
  device.fill("SFRecordName", [{ Id: "eve", Name: "Eve" }]);
  // Only the first two belong in the list of files. The third has another parent, the fourth is a
  // report, and the last, 2.pdf, goes with that report. 23:30 on 31 January becomes 01:30 on 1
  // February.
  device.fill("SFAttachments", [
    { ...file, Id: "1", name: "plan", created_by_id: "eve", last_modified_date: "2026-01-31 23:30:00" },
    { ...file, Id: "2", name: "a.b.pdf", created_by_id: "bob", last_modified_date: "2026-02-01 00:30:00" },
    { ...file, Id: "3", parent_id: "a0W000000000002AAA" },
    { ...file, Id: "00P000000000001AAA", name: "2.html", last_modified_date: "2026-01-03 00:00:00" },
    { ...file, Id: "4", name: "2.pdf" },
  ]);
  device.fill("SFProcess", [{ process_id: "7", process_unique_id: "report", process_name: "Report" }]);
  const document = { record_id: ORDER, name: "1.html" };
  // The first two ids carry the time at which the report was finished. The third has none, so its
  // date comes from the SFAttachments row with the same id. No process is called "gone", so that
  // report has no name.
  device.fill("QuillsheetHTML", [
    { ...document, Id: `qvt_local_${Date.UTC(2026, 0, 1)}`, process_id: "report" },
    { ...document, Id: `qvt_local_${Date.UTC(2026, 0, 2)}`, process_id: "gone" },
    { ...document, Id: "00P000000000001AAA", process_id: "report", name: "2.html", submitted: "true" },
  ]);
  const shown = (await list()).map(({ name, type, author, last_modified }) => [name, type, author, last_modified]);
  // Bob has no entry in SFRecordName and isn't the user, so his file shows no author. Reports show
  // the user, Ann.
  expect(shown).toEqual([
    ["a.b.pdf", "pdf", "", "2026-02-01 02:30:00"],
    ["plan", "---", "Eve", "2026-02-01 01:30:00"],
    ["Report", "html", "Ann", "2026-01-03 02:00:00"],
    [null, "html", "Ann", "2026-01-02 02:00:00"],
    ["Report", "html", "Ann", "2026-01-01 02:00:00"],
  ]);
});

describe("deleting", () => {
  const TABLES = ["SFAttachments", "QuillsheetHTML", "QuillsheetSignature", "ClientSyncLog", "ClientSuccSyncLog"];

  /** A photo, and a signed document. An earlier sync has registered the document and its signature as attachments. */
  beforeEach(async () => {
    await attach();
    const document = { record_id: ORDER, process_id: "report" };
    device.fill("QuillsheetHTML", [{ ...document, Id: "qvt_local_1", name: "1.html" }]);
    device.fill("QuillsheetSignature", [{ ...document, Id: "qvs_local_1", name: "1.png", html_name: "1.html" }]);
    // These rows have no parent, so the order's page lists the document but not its signature.
    // Deleting has to find the signature through html_name.
    for (const [Id, name] of Object.entries({ qvt_local_1: "1.html", qvs_local_1: "1.png" })) {
      const file_path = `{UploadDirectory}/${name}`;
      device.files.set(file_path, name);
      device.fill("SFAttachments", [{ Id, name, file_path, downloaded: "true" }]);
      device.fill("ClientSyncLog", [{ Id, record_type: "attachment", operation: "insert" }]);
    }
  });

  it.each([false, true])(
    "leaves nothing of what the server has never heard of (during a sync: %s)",
    async (isSyncRunning) => {
      // Set before the second file is attached, so that one upload is noted before the sync and
      // one during it.
      device.isSyncRunning = isSyncRunning;
      device.files.picked = { name: "another.jpg", content: "x" };
      await attach();
      expect(await removeAll()).toBe(true);
      expect([...idsIn(...TABLES), ...device.files.keys()]).toEqual([]);
    },
  );

  it("leaves everything or no row, whenever the power goes", async () => {
    const before = [idsIn(...TABLES), [...device.files.keys()]];
    // Rows go before files, so a cut may leave files without rows, but never a row that has lost
    // its file or some of the other rows.
    await pullThePlug(removeAll, () => {
      const ids = idsIn(...TABLES);
      if (ids.length > 0) expect([ids, [...device.files.keys()]]).toEqual(before);
    });
    expect(idsIn(...TABLES)).toEqual([]);
  });

  it("leaves a new file alone that lies where a sync has taken the deleted one from", async () => {
    const data = await list();
    // Only the row's path changes. The photo stays at the old path, where it plays the new file,
    // so deleting by the path in the older list would remove it.
    device.run("UPDATE SFAttachments SET file_path = '{DownloadDirectory}/1.jpg' WHERE Id LIKE 'attach%'");
    expect(await ask(DeleteAttachments, { recordId: ORDER, data })).toBe(true);
    expect([...device.files.values()]).toEqual([PHOTO.content]);
  });

  it("leaves every file when a row can't be deleted, and says so", async () => {
    const before = [...device.files.keys()];
    // Without this table, the deletion can't be logged, so no row goes, and the files, which come
    // after the rows, are never reached.
    device.run("DROP TABLE ClientSyncConflict");
    // Attaching in beforeEach has already announced the order, which would hide whether the failed
    // deletion does so too.
    changed = [];
    expect([await removeAll(), changed]).toEqual([false, [ORDER]]);
    expect([...device.files.keys()]).toEqual(before);
  });
});
