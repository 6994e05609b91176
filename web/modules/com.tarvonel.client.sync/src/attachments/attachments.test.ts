/*
 * Checks that files travel between a device and the org without loss or duplicates when
 * connections break, syncs are stopped, storage is full or somebody deletes things meanwhile. One
 * org and one device serve all tests, in order, so rows and files of earlier tests are still there
 * and names have to differ. A typical test puts a photo on the device, disturbs the exchange
 * through the line, the org's switches or the device, and syncs. It then compares what the server
 * holds with the device's files, rows, notes and conflicts.
 */
import { setTimeout as wait } from "node:timers/promises";
import { beforeAll, beforeEach, expect, it } from "vitest";
import { EventDispatcher } from "#lib/api";
import { Service } from "#lib/core";
import { KLOR } from "#lib/utils";
import { ask } from "#modules/com.tarvonel.client.mvc/src/testing/ask";
import {
  AttachFile,
  DeleteAttachments,
  EditAttachment,
  ListAttachments,
  ListOutputDocAttachments,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import { insertInto } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { takeDevice } from "#org/testing/device";
import type { SyncType } from "../api.ts";
import { FileLine } from "../testing/file-line.ts";
import { startDevice } from "../testing/start-device.ts";

const ORDER = "a0W000000000001EAA";
const TAKEN = "2026-01-31 09:00:00";
const FILES = "/services/data/v60.0/sobjects";
const BEFORE_RESET = "{UploadDirectory}/signature.png";

const { org, device } = await startDevice();
const line = new FileLine(device);

beforeAll(async () => {
  // Listening starts before the device opens, since the first sync may carry its files before the
  // opening has ended.
  const carried = heard("SYNC_ATTACHMENTS_STOPPED");
  device.files.set(BEFORE_RESET, "a customer has signed");
  await device.open();
  await carried;
  await device.readMetadata();
});
// Resets the line, and lets the device take files by itself again. The org's mishaps, its own code
// and the device's refusals aren't reset here, so a test that sets them has to clear them before
// it ends.
beforeEach(() => {
  line.cut = undefined;
  line.meanwhile = undefined;
  line.fetched = [];
  KLOR.getClient().addApplicationParameter("klor-mobile", "false");
});

/**
 * Resolves at the next event of that name, not at one that has already been fired, so it has to be
 * called before whatever causes the event. The listener stays bound, which does no harm: a settled
 * promise ignores further calls.
 */
function heard(name: string): Promise<unknown> {
  return new Promise((resolve) => device.manager.bind(name, resolve));
}

/**
 * Waits for the end of the files, not of the records. A sync that has no files to carry fires no
 * such event, and this would wait until the test times out; that is why some tests add a photo
 * first.
 */
async function sync(): Promise<void> {
  const carried = heard("SYNC_ATTACHMENTS_STOPPED");
  device.manager.startSync({ type: "ONECALLSYNC" });
  await carried;
}

/**
 * Does what happens when the technician takes a photo: the file comes first, then its row, then the note that it has to go up.
 */
function photograph(id: string, name: string, content: string): void {
  const file_path = `{UploadDirectory}/${id}.jpg`;
  // The "local" in the id marks a row that the server doesn't know yet. Tests look for it to see
  // whether the server's id has replaced it.
  const Id = `attach_local_${id}`;
  device.files.set(file_path, content);
  const last_modified_date = TAKEN;
  device.run(
    insertInto("SFAttachments", { Id, parent_id: ORDER, name, file_path, last_modified_date, downloaded: "true" }),
  );
  device.run(insertInto("ClientSyncLog", { Id, parent_id: ORDER, record_type: "attachment", operation: "insert" }));
}

/**
 * Asks the server directly, past the device's own tables, and returns the content of each file
 * with that name, oldest first. A photo that went up twice therefore shows as two entries.
 */
async function onServer(name: string): Promise<string[]> {
  const query = `SELECT Id FROM Attachment WHERE Name = '${name}' ORDER BY CreatedDate`;
  const { body } = await device.technician.get<{ records: { Id: string }[] }>(
    `/services/data/v35.0/query?q=${encodeURIComponent(query)}`,
  );
  const contents = body.records.map(({ Id }) => device.technician.get<string>(`${FILES}/Attachment/${Id}/Body`));
  return (await Promise.all(contents)).map((answer) => String(answer.body));
}

it("brings the server's files, those of documents too, and notes them", () => {
  const rows = device.read<{ file_path: string; downloaded: string }>(
    "SELECT file_path, downloaded FROM SFAttachments",
  );
  // Without this check, an empty table would pass the next one, which only looks for rows that are
  // wrong.
  expect(rows.length).toBeGreaterThan(3);
  expect(rows.filter(({ file_path, downloaded }) => downloaded !== "true" || !device.files.has(file_path))).toEqual([]);
  expect([...device.files.keys()].filter((path) => path.endsWith("_LOGO.png"))).toHaveLength(1);
});

it("leaves no file on a device that was reset", () => {
  expect(device.files.has(BEFORE_RESET)).toBe(false);
});

/** Five photos take ten exchanges. */
const CUTS = [true, false].flatMap((isAnswerLost) =>
  Array.from({ length: 10 }, (_, after) => ({ after, isAnswerLost })),
);

it.each(CUTS)(
  "brings each photo to the server once when exchange $after breaks off (its answer only: $isAnswerLost)",
  async ({ after, isAnswerLost }) => {
    const name = `visit ${after} ${isAnswerLost}.jpg`; // cameras give the same name to many
    // For exchange 3 these are "a3", "bb3" and so on up to "eeeee3": one name, but five different
    // lengths and contents, so a lost or doubled photo can be told from the others.
    const contents = ["a", "bb", "ccc", "dddd", "eeeee"].map((text) => text + after);
    contents.forEach((content, index) => {
      photograph(`${isAnswerLost}${after}${index}`, name, content);
    });
    line.cut = { after, isAnswerLost };
    await sync();
    // A cut that is still set would mean that no exchange broke off, and that this case has tested
    // nothing.
    expect(line.cut).toBeUndefined();
    await sync(); // photos that the first sync has given up go with this one
    expect((await onServer(name)).toSorted()).toEqual(contents.toSorted());
    const rows = device.read<{ Id: string; file_path: string }>(`SELECT * FROM SFAttachments WHERE name = '${name}'`);
    // The rows must lead to the same five contents as on the server. This fails if an upload's id
    // was given to the wrong one of the equally named photos.
    expect(rows.map(({ file_path }) => device.files.get(file_path)).toSorted()).toEqual(contents.toSorted());
    expect(rows.filter(({ Id }) => Id.includes("local"))).toEqual([]);
    expect(device.read("SELECT Id FROM ClientSyncLog UNION SELECT Id FROM ClientSyncConflict")).toEqual([]);
  },
);

it("brings a photo to the server once when its answer gets lost where the org's own code gives files other names", async () => {
  org.ownCode.push(({ object, record, before }) => {
    // Renames the file on the server, so "pump.jpg" becomes "WO-00001 pump.jpg". A device that
    // looks for its lost upload by name alone wouldn't find it, and would send it again.
    if (object === "Attachment" && !before) record["Name"] = `WO-00001 ${record["Name"]}`;
    return undefined;
  });
  photograph("renamed", "pump.jpg", "xy");
  // Counting starts at 0, so this is the answer to the second exchange: the request gets through,
  // but the device doesn't learn of it.
  line.cut = { after: 1, isAnswerLost: true };
  await sync();
  await sync();
  org.ownCode.length = 0;
  // Asks for both names, since a second copy could have arrived under either. Together they must
  // give one file.
  expect([...(await onServer("WO-00001 pump.jpg")), ...(await onServer("pump.jpg"))]).toEqual(["xy"]);
  expect(device.read("SELECT Id FROM ClientSyncLog")).toEqual([]);
});

it.each([
  ["true", true],
  ["false", true],
  ["true", false],
])("keeps a photo that has gone up (files at a tap only: %s, room for a copy: %s)", async (isMobile, hasRoom) => {
  KLOR.getClient().addApplicationParameter("klor-mobile", isMobile);
  photograph(`own${isMobile}${hasRoom}`, "own.jpg", "x");
  // Makes the copying of the file fail during the first sync. The photo has to stay readable all
  // the same.
  if (!hasRoom) device.refused = '"COPY"';
  await sync();
  device.refused = undefined;
  // Each case leaves an "own.jpg" behind, so the row with the highest id is taken as that of the
  // current case. This relies on the server giving rising ids.
  const mine = "SELECT * FROM SFAttachments WHERE name = 'own.jpg' ORDER BY Id DESC LIMIT 1";
  const [before] = device.read<{ Id: string }>(mine);
  expect(before).toMatchObject({ last_modified_date: TAKEN });
  await sync(); // brings the server's record of it
  const [after] = device.read<{ file_path: string }>(mine);
  expect(after).toMatchObject({ Id: before!.Id, downloaded: "true" });
  expect(device.files.get(after!.file_path)).toBe("x");
  // The device has the content already, so the server's record of the photo must not make it
  // download its own upload.
  expect(line.fetched).not.toContain(before!.Id);
});

it.each(["before", "while"])(
  "brings a photo to the server once when the device is full %s it goes up",
  async (moment) => {
    photograph(`full ${moment}`, `full ${moment}.jpg`, "x");
    // SQLite then refuses changes to the database but still answers queries, so the device can
    // send the photo but can't note that it has arrived.
    const fill = async () => device.run("PRAGMA query_only = 1");
    if (moment === "while") line.meanwhile = fill;
    else void heard("SYNC_ATTACHMENTS_STARTED").then(fill);
    await sync();
    line.meanwhile = undefined;
    device.run("PRAGMA query_only = 0");
    await sync();
    expect(await onServer(`full ${moment}.jpg`)).toEqual(["x"]);
    expect(device.read("SELECT Id FROM ClientSyncLog")).toEqual([]);
  },
);

it("brings a photo to the server once when its sync is stopped and another one starts", async () => {
  photograph("stop", "stop.jpg", "x");
  const stopped = new Promise<void>((resolve) => {
    // Holds the upload open across two syncs: it stops the first one, lets the test go on, and
    // returns when the next sync has begun with its files. The old upload is thus still under way
    // while the new sync decides what to send.
    line.meanwhile = async () => {
      device.manager.stopAttachmentSync();
      resolve();
      await heard("SYNC_ATTACHMENTS_STARTED"); // that of the next sync
    };
  });
  device.manager.startSync({ type: "ONECALLSYNC" });
  await stopped;
  // Cleared before the next sync, whose own exchanges would otherwise stop it, too.
  line.meanwhile = undefined;
  await sync();
  expect(await onServer("stop.jpg")).toEqual(["x"]);
});

it("doesn't take a photo for another one of its name and length whose upload was given up", async () => {
  photograph("twin1", "twin.jpg", "one");
  photograph("twin2", "twin.jpg", "two");
  // Lets "one" through and breaks off "two" after "one" has arrived. The next sync then finds a
  // file on the server with the name and the length of "two", three characters, and must still see
  // that it is another photo.
  line.meanwhile = async (content) => {
    if (content === "one") return;
    await expect.poll(() => onServer("twin.jpg")).toEqual(["one"]);
    // The server has the file before the device has the answer. The pause leaves time for that
    // answer, so that stopping affects the second photo alone.
    await wait(200);
    device.manager.stopAttachmentSync();
    throw new Error("No answer");
  };
  device.manager.startSync({ type: "ONECALLSYNC" });
  await heard("SYNC_ATTACHMENTS_STOPPED");
  line.meanwhile = undefined;
  await sync();
  expect((await onServer("twin.jpg")).toSorted()).toEqual(["one", "two"]);
});

/** Remembers what the screen lists under a name. The returned function deletes that, whatever has happened since. */
async function listed(name: string): Promise<() => Promise<void>> {
  const lists = [ask(ListAttachments, { recordId: ORDER }), ask(ListOutputDocAttachments, { recordId: ORDER })];
  const entries = (await Promise.all(lists)).flatMap((list) => list ?? []);
  // Compares the end of the name, because a file on the device may have something before it, as in
  // "_LOGO.png".
  const data = entries.filter(({ file }) => file.getName().endsWith(name));
  // The entries stay as they were when listed, so a later deletion may name an id that an upload
  // has replaced since. Their number is checked here, too: exactly one entry must have matched.
  return async () => {
    expect([data.length, await ask(DeleteAttachments, { recordId: ORDER, data })]).toEqual([1, true]);
  };
}

/** For syncs without files, which fire no events about files. */
async function syncRecords(type: SyncType = "ONECALLSYNC"): Promise<void> {
  // This event ends the records' part of a sync. Files may still be on their way when it comes.
  const stopped = heard("SYNC_STOPPED");
  device.manager.startSync({ type });
  await stopped;
}

it.each(["while others go up", "while it goes up", "before its new id is shown", "while its answer is lost"])(
  "keeps only the new photo of what is taken again %s",
  async (moment) => {
    // Each moment gets a name of its own, 204 characters long: the moment, filled up to 200 with
    // exclamation marks, and ".jpg".
    const name = `${moment.padEnd(200, "!")}.jpg`;
    const take = (content: string) => {
      device.files.picked = { name, content };
      return ask(AttachFile, { recordId: ORDER });
    };
    for (const id of [1, 2, 3]) photograph(`${moment}${id}`, "other.jpg", "others");
    await take("it");
    const remove = await listed(name);
    const takeAgain = async () => {
      // Comes first, because three photos have the content "others": each of them would otherwise
      // delete and take the photo again.
      line.meanwhile = undefined;
      await remove();
      await take("new"); // has the same path as the first one
    };
    const isAnswerLost = moment.includes("lost");
    // The content that is going up decides. "others" gives "while others", the beginning of the
    // first moment, and "it" gives "while it", that of the second. The moment of the lost answer
    // begins with "while it" as well, so it has to be handled first.
    line.meanwhile = async (content) => {
      if (isAnswerLost && content === "it") line.cut = { after: 0, isAnswerLost };
      else if (moment.startsWith(`while ${content}`)) await takeAgain();
    };
    const synced = sync();
    if (isAnswerLost) {
      // Looks every 5 ms, so that a short loss of the connection isn't overlooked. The sync is
      // stopped during the loss, which leaves it to the next one to find out whether the photo has
      // arrived.
      await expect.poll(() => device.isConnected, { interval: 5 }).toBe(false);
      device.manager.stopAttachmentSync();
      await expect.poll(() => device.isConnected).toBe(true);
    }
    await synced;
    // In the last two moments nothing has been taken again so far. It happens here, after the
    // sync, with the entry that was listed before the photo went up.
    if (device.files.get(`{UploadDirectory}/${name}`) !== "new") await takeAgain();
    await sync();
    photograph(moment, "other.jpg", "x"); // gives the sync something to carry
    await sync();
    expect(await onServer(name)).toEqual(["new"]);
    expect([...device.files].filter(([path]) => path.endsWith(name)).map(([, content]) => content)).toEqual(["new"]);
    const rows = ["SFAttachments", "Attachment"].map((table) => `SELECT Id FROM ${table} WHERE name = '${name}'`);
    const notes = ["SELECT Id FROM ClientSyncLog", "SELECT key FROM ClientCache WHERE key LIKE 'FILES_BEFORE_UPLOAD%'"];
    // UNION drops equal values, so the photo's rows in both tables count as one if they have the
    // same id. A second photo, an id that was not replaced or a note left in the cache would add a
    // row.
    expect(device.read([...rows, ...notes].join(" UNION "))).toHaveLength(1);
  },
);

it("waits for no photo that was deleted when a sync had just read that it has to go up", async () => {
  const photo = { Id: "attach_local_gone", parent_id: ORDER, record_type: "attachment", operation: "insert" } as const;
  // There is only the note, without a file or a row in SFAttachments, as when the photo is deleted
  // just after a sync has read its notes. The sync must not put the note back to wait for an
  // upload that can't happen.
  device.run(insertInto("ClientSuccSyncLog", { ...photo, change_type: "client" }));
  await syncRecords();
  expect(device.read("SELECT Id FROM ClientSyncLog")).toEqual([]);
});

it("keeps no file that is deleted while it comes", async () => {
  device.run("UPDATE SFAttachments SET downloaded = 'false' WHERE name = 'manual.pdf'");
  // The deletion runs in the middle of the download, so the content arrives for a file that is no
  // longer wanted and must not be kept.
  line.meanwhile = await listed("manual.pdf");
  await sync();
  expect([...device.files.keys()].filter((path) => path.endsWith("manual.pdf"))).toEqual([]);
});

it("shows a renamed file all the time, and tells the server", async () => {
  const find = async (id: string) => (await ask(ListAttachments, { recordId: ORDER }))!.find(({ Id }) => Id === id)!;
  photograph("plan", "plan.pdf", "a plan");
  await sync();
  await sync(); // brings the server's record of it
  const [{ Id }] = device.read<{ Id: string }>("SELECT Id FROM SFAttachments WHERE name = 'plan.pdf'") as [
    { Id: string },
  ];
  expect(await ask(EditAttachment, { data: { Id, name: "pump.pdf", description: "New" } })).toBe(true);
  // Looks before each sync: right after the renaming, then after one and after two syncs. Neither
  // the old name nor a missing file may show in between.
  for (let syncs = 0; syncs < 3; syncs++) {
    photograph(`another${syncs}`, "another.jpg", "x"); // gives the sync something to carry
    const { name, description, downloaded, file } = await find(Id);
    expect([name, description, downloaded, device.files.get(file.getPath())]).toEqual([
      "pump.pdf",
      "New",
      "true",
      "a plan",
    ]);
    await sync();
  }
  expect(await onServer("pump.pdf")).toEqual(["a plan"]);
});

it("doesn't let a new photo wait until all other files are there", async () => {
  device.run("UPDATE SFAttachments SET downloaded = 'false'");
  const order: string[] = [];
  let isSynced: Promise<unknown> | undefined;
  // The line passes the content of uploads. For downloads there is none, and "file" is noted
  // instead.
  line.meanwhile = async (content = "file") => {
    order.push(content);
    // During the first exchange a photo is taken and a second sync starts. Every exchange then
    // waits until that sync has dealt with the records, so the photo is known before the line
    // moves on.
    if (!isSynced) {
      photograph("urgent", "urgent.jpg", "photo");
      isSynced = heard("SYNC_STOPPED");
      device.manager.startSync({ type: "ONECALLSYNC" });
    }
    await isSynced;
  };
  await sync();
  // The second sync carries files as well and reports their end separately. Without this wait, the
  // check below could come too early.
  await heard("SYNC_ATTACHMENTS_STOPPED");
  // Index 3 is the fourth exchange: three files came first, and the photo went ahead of the
  // remaining ones.
  expect(order.indexOf("photo")).toBe(3);
  expect(device.read("SELECT Id FROM SFAttachments WHERE downloaded <> 'true'")).toEqual([]);
});

/**
 * Deletes a record as another user, from the office's own device. The technician's device learns
 * of it at its next sync, and not before.
 */
async function deleteAtOffice(object: string, value: string): Promise<void> {
  const dispatcher = await takeDevice(org, "dispatch@demo.example", "office");
  const valueMap = [{ key: "Object_Name", value: object, valueMap: [{ key: "Fields", valueMap: [{ value }] }] }];
  await dispatcher.sync("ONE_CALL_SYNC", [
    { key: "PUT_DELETE", lstInternal_Request: [{ eventName: "PUT_DELETE", valueMap }] },
  ]);
}

it("keeps no file that somebody has deleted", async () => {
  const [file] = device.read<{ Id: string; path: string }>(
    "SELECT Id, file_path AS path FROM SFAttachments WHERE name = 'clip.mp4'",
  );
  await deleteAtOffice("Attachment", file!.Id);
  // Shows that the file is still there until the sync, so its absence afterwards is the sync's
  // doing.
  expect(device.files.has(file!.path)).toBe(true);
  photograph("another", "another.jpg", "x"); // gives the sync something to carry
  await sync();
  expect(device.files.has(file!.path)).toBe(false);
});

it("fetches a file again that somebody has changed, and has the old one until then", async () => {
  // Looks up the path each time, since the new version may lie elsewhere. Rows that aren't
  // downloaded are left out; with no row left, reading the path fails and so does the test.
  const content = () => {
    const [file] = device.read<{ path: string }>(
      "SELECT file_path AS path FROM SFAttachments WHERE name LIKE '%note.txt' AND downloaded = 'true'",
    );
    return device.files.get(file!.path);
  };
  const old = content();
  org.happen("a note for WO-00001 is written anew");
  // The server refuses contents but not records: the device learns that the note has changed, but
  // can't fetch it yet.
  org.switches.mishaps = [{ kind: "busy", on: "/Body" }];
  await sync();
  org.switches.mishaps = [];
  expect(content()).toBe(old);
  await sync();
  expect(content()).toContain("behind the house");
});

it("fetches a changed file again, and any other at a tap, where the device doesn't take files by itself", async () => {
  KLOR.getClient().addApplicationParameter("klor-mobile", "true");
  const [taken, other] = device.read<{ Id: string; path: string }>(
    `SELECT Id, file_path AS path FROM SFAttachments WHERE parent_id = '${ORDER}'`,
  ) as [{ Id: string; path: string }, { Id: string; path: string }];
  device.files.set(taken.path, "old");
  device.files.delete(other.path);
  // The first file gets a date older than the server's, so it counts as changed and is fetched
  // again. The second has lost its file and its mark, and must wait for a tap.
  device.run(`UPDATE SFAttachments SET last_modified_date = '2020-01-01 00:00:00' WHERE Id = '${taken.Id}'`);
  device.run(`UPDATE SFAttachments SET downloaded = '' WHERE Id = '${other.Id}'`);
  const state = ({ Id }: { Id: string }) => device.read(`SELECT downloaded FROM SFAttachments WHERE Id = '${Id}'`)[0];
  await sync();
  expect([state(taken), state(other)]).toEqual([{ downloaded: "true" }, { downloaded: "" }]);
  expect(device.files.get(taken.path)).not.toBe("old");
  expect(device.files.has(other.path)).toBe(false);

  device.manager.downloadAttachmentOnDemand(other.Id);
  await expect.poll(() => device.manager.downloadAttachmentOnDemandStatus(other.Id)).toBe("");
  expect([state(other), device.files.has(other.path)]).toEqual([{ downloaded: "true" }, true]);
});

it("gives up a file that is cancelled as it starts, and fetches it when it is wanted again", async () => {
  const [file] = device.read<{ Id: string }>(`SELECT Id FROM SFAttachments WHERE parent_id = '${ORDER}'`);
  const { Id } = file!;
  const notifications = new EventDispatcher();
  // Puts the test's own dispatcher in the place where the device looks for the service, so that
  // its notifications can be heard here.
  class Notifications extends Service {
    override getInstance = () => notifications;
  }
  const name = "com.tarvonel.client.attachmentnotifications";
  KLOR.getClient().registerService(new Notifications(undefined as never, name, ""));
  // Within this test the name means this list, not the function above.
  const heard: string[] = [];
  for (const event of ["STARTING", "DOWNLOADING", "CANCELLED", "FINISHED"]) {
    notifications.bind(`ATTACHMENT_ON_DEMAND.${event}`, () => {
      heard.push(event);
      // Cancels from within the event, at the earliest moment of the download, and only if the
      // list holds no cancellation yet.
      if (event === "DOWNLOADING" && !heard.includes("CANCELLED")) device.manager.cancelAttachmentDownloadOnDemand(Id);
    });
  }
  device.manager.downloadAttachmentOnDemand(Id);
  await expect.poll(() => heard).toEqual(["STARTING", "DOWNLOADING", "CANCELLED"]);
  // Removes the first two entries and keeps "CANCELLED", which stops the handler above from
  // cancelling the second download. That is why the next list begins with it.
  heard.splice(0, 2);
  device.manager.downloadAttachmentOnDemand(Id);
  await expect.poll(() => heard).toEqual(["CANCELLED", "STARTING", "DOWNLOADING", "FINISHED"]);
});

it.each(["busy", "foreign network"] as const)(
  "fetches later what documents are made of when it does not come with the configuration (%s), also where files come at a tap",
  async (kind) => {
    KLOR.getClient().addApplicationParameter("klor-mobile", "true");
    const parts = () => [...device.files.keys()].filter((path) => /REPORT\.html|LOGO\.png/.test(path));
    for (const path of parts()) device.files.delete(path);
    device.run("UPDATE SFAttachments SET downloaded = '' WHERE parent_id IN (SELECT Id FROM SFDocTemplate)");
    org.switches.mishaps = [{ kind, on: "/Body" }];
    await syncRecords("CONFIG");
    org.switches.mishaps = [];
    const isPage = (path: string) => device.files.get(path)!.includes("<title>Hotel");
    // A log-in page that was saved in place of a file is tolerated at this point, but no real part
    // may have come. After the next sync, both parts must be there and neither may be such a page.
    expect(parts().filter((path) => !isPage(path))).toHaveLength(0);
    await sync();
    expect(parts().map(isPage)).toEqual([false, false]);
  },
);

it("keeps templates and searches that the office has replaced until the new ones are here", async () => {
  const template = "00P000000000010EAA";
  const ready = "SELECT Id, parent_id FROM SFAttachments WHERE parent_id LIKE 'a2T%' AND downloaded = 'true'";
  const templates = () => device.read<{ Id: string; parent_id: string }>(ready);
  const ParentId = templates()[0]!.parent_id;
  const fields = "ZAVAZ__Tarvonel_Config_Data__c";
  const configured = () => device.read<{ Id: string }>(`SELECT Id FROM ${fields}`);
  const before = configured();
  await deleteAtOffice("Attachment", template);
  await deleteAtOffice(fields, before[0]!.Id);
  await syncRecords();
  // A sync of records alone brings no replacement, so the template and the search must both
  // survive their deletion at the office.
  expect([templates(), configured()]).toEqual([[{ Id: template, parent_id: ParentId }], before]);
  expect([...device.files.keys()].join()).toContain(template);

  const file = { ParentId, Name: "REPORT.html", ContentType: "text/html", Body: btoa("<p>New</p>") };
  const { body: replacement } = await device.technician.post<{ id: string }>(`${FILES}/Attachment`, file);
  // The configuration comes, but not the new template's content. The old template therefore has to
  // stay, while the deleted configuration record already goes.
  org.switches.mishaps = [{ kind: "busy", on: "/Body" }];
  await syncRecords("CONFIG");
  org.switches.mishaps = [];
  expect([templates(), configured().length]).toMatchObject([[{ Id: template }], before.length - 1]);
  await syncRecords("CONFIG");
  expect(templates()).toMatchObject([{ Id: replacement.id }]);
});

// Only a refusal of the photo itself becomes a conflict that the technician sees. Troubles that
// pass or concern more than this photo leave none, and the photo waits. In the first case just a
// query is refused, which must not keep the photo from going up.
it.each([
  { kind: "forbidden", on: "FROM Attachment", arrives: true, conflicts: 0 },
  { kind: "forbidden", on: '"ParentId"', arrives: false, conflicts: 1 },
  { kind: "too many requests", on: '"ParentId"', arrives: false, conflicts: 0 },
  { kind: "password expired", on: '"ParentId"', arrives: false, conflicts: 0 },
  { kind: "record in use", on: '"ParentId"', arrives: false, conflicts: 0 },
  { kind: "foreign network", on: '"ParentId"', arrives: false, conflicts: 0 },
] as const)("tells of a refused photo only ($kind, $on)", async ({ kind, on, arrives, conflicts }) => {
  const name = `asked ${kind} ${arrives}.jpg`;
  photograph(name, name, "x");
  org.switches.mishaps.push({ kind, on });
  await sync();
  org.switches.mishaps.length = 0;
  expect(await onServer(name)).toHaveLength(arrives ? 1 : 0);
  expect(device.read("SELECT Id FROM ClientSyncConflict")).toHaveLength(conflicts);
  // The next sync sends what was held back, and a conflict from the first attempt disappears
  // without the technician's help.
  await sync();
  expect(await onServer(name)).toHaveLength(1);
  expect(device.read("SELECT Id FROM ClientSyncConflict")).toEqual([]);
});

it("tells of a photo that is no longer on the device", async () => {
  photograph("vanished", "vanished.jpg", "x");
  device.files.delete("{UploadDirectory}/vanished.jpg");
  await sync();
  expect(device.read("SELECT error_message FROM ClientSyncConflict")).toEqual([
    { error_message: expect.stringContaining("no longer on the device. Please add it again. (vanished.jpg)") },
  ]);
  // This is the technician's decision to give the photo up. The next sync carries it out and
  // clears both the conflict and the note.
  device.run("UPDATE ClientSyncConflict SET override_flag = 'CLIENT_DELETE'");
  await syncRecords();
  expect(device.read("SELECT Id FROM ClientSyncConflict UNION SELECT Id FROM ClientSyncLog")).toEqual([]);
});

it("says so when a photo can't go up since the office hides files, and sends it once the org takes it", async () => {
  org.switches.mishaps.push({ kind: "forbidden", on: "Attachment" });
  await syncRecords("CONFIG");
  device.run("DROP TABLE Attachment"); // as on a device that has never heard of files
  await device.readMetadata();
  photograph("hidden", "hidden.jpg", "x");
  await sync();
  expect(device.read("SELECT Id FROM ClientSyncConflict")).toHaveLength(1);
  org.switches.mishaps.length = 0;
  // The conflict doesn't block the photo for good: the sync tries again without a decision by the
  // technician, and clears the conflict when the org accepts it.
  await sync();
  expect(await onServer("hidden.jpg")).toEqual(["x"]);
  expect(device.read("SELECT Id FROM ClientSyncConflict UNION SELECT Id FROM ClientSyncLog")).toEqual([]);
  await syncRecords("CONFIG"); // brings the table back
});

it("removes a refused photo that the technician gives up", async () => {
  photograph("unwanted", "unwanted.jpg", "unwanted");
  org.switches.mishaps.push({ kind: "forbidden", on: '"ParentId"' });
  await sync();
  org.switches.mishaps.length = 0;
  device.run("UPDATE ClientSyncConflict SET override_flag = 'CLIENT_DELETE'");
  await syncRecords();
  const left = ["ClientSyncConflict", "ClientSyncLog", "SFAttachments"].map((table) => `SELECT Id FROM ${table}`);
  // The condition belongs to the last SELECT only, that of SFAttachments. The other two tables
  // must be entirely empty.
  expect(device.read(`${left.join(" UNION ")} WHERE name = 'unwanted.jpg'`)).toEqual([]);
  expect([...device.files.values()]).not.toContain("unwanted");
});

it("lets the server make a PDF of a finished document when its signature has arrived, too", async () => {
  device.files.set("{UploadDirectory}/report.html", "<p>Done</p>");
  device.files.set("{UploadDirectory}/signature.png", "ink");
  const document = { process_id: "p", record_id: ORDER };
  // The signature belongs to the document by the file name in html_name, together with the same
  // process and record.
  const signature = { name: "signature.png", html_name: "report.html", unique_id: "s1" };
  device.run(insertInto("QuillsheetHTML", { Id: "qvt_local_1", name: "report.html", ...document }));
  device.run(insertInto("QuillsheetSignature", { Id: "sig_local_1", ...signature, ...document }));
  // Lets the report go up but not its signature. A PDF made now would lack the signature, so there
  // must be none until the next sync has brought it.
  line.meanwhile = async (content) => {
    if (content === "ink") throw new Error("No answer");
  };
  await sync();
  expect(await onServer("report.pdf")).toEqual([]);

  line.meanwhile = undefined;
  await sync();
  // a run that begins meanwhile doesn't wait for the server's printing
  const left = () => device.read("SELECT Id FROM QuillsheetHTML UNION SELECT Id FROM QuillsheetSignature");
  await expect.poll(left).toEqual([]);
  expect(await onServer("report.pdf")).toHaveLength(1);
  expect([...device.files.keys()].filter((path) => /report.html|signature.png/.test(path))).toEqual([]);
});

it("makes no PDF of a document that is deleted while it goes up", async () => {
  device.files.set("{UploadDirectory}/draft.html", "<p>Draft</p>");
  device.run(
    insertInto("QuillsheetHTML", { Id: "qvt_local_2", name: "draft.html", process_id: "p", record_id: ORDER }),
  );
  // The draft is deleted during its own upload. Neither the page nor a PDF of it may remain on the
  // server, even after one more sync.
  line.meanwhile = await listed("draft.html");
  await sync();
  await syncRecords();
  expect([...(await onServer("draft.pdf")), ...(await onServer("draft.html"))]).toEqual([]);
});

it("keeps an order that somebody has deleted, and the reports finished for it, until the technician decides", async () => {
  const [object, record_id] = ["ZAVAZ__Service_Order__c", "a0W000000000003EAA"];
  // Lists what is left of the order: first its own row, then the waiting reports and the
  // conflicts.
  const left = () => [
    ...device.read(`SELECT Id FROM ${object} WHERE Id = '${record_id}'`),
    ...device.read("SELECT Id FROM QuillsheetHTML UNION SELECT Id FROM ClientSyncConflict"),
  ];
  const finish = (Id: string) => {
    device.files.set(`{UploadDirectory}/${Id}.html`, "<p>Done</p>");
    device.run(insertInto("QuillsheetHTML", { Id, name: `${Id}.html`, process_id: "p", record_id }));
  };
  finish("qvt_local_3");
  await deleteAtOffice(object, record_id);
  await sync();
  // The order's id stands here twice, once for its row and once for its conflict. The report
  // follows, still waiting.
  expect(left()).toEqual([record_id, record_id, "qvt_local_3"].map((Id) => ({ Id })));
  expect(device.read("SELECT Id FROM ClientSyncConflict")).toEqual([{ Id: record_id }]); // one question is enough
  finish("qvt_local_4"); // no sync has seen it yet
  // The technician accepts the deletion. The order, its conflict and both reports then go,
  // including the one finished after the last sync.
  device.run(`UPDATE ClientSyncConflict SET override_flag = 'SERVER_OVERRIDE' WHERE Id = '${record_id}'`);
  await syncRecords();
  expect(left()).toEqual([]);
});
