/*
 * Runs signed reports, photos and order changes through a simulated device and org, and checks
 * that each signed report reaches its order as a PDF once, whatever interrupts the transfer. The
 * tests share one device, one org and mostly one order, so they build on what earlier tests left
 * and compare states from before and after instead of fixed totals. A typical test notes the
 * state, signs the order, sets up a mishap, syncs once or more and passes both states to
 * `expectMore`. Hooks, mishaps and application parameters stay in force until a test resets them,
 * so a new test must clean up what it changes before it ends.
 */
import { setTimeout as wait } from "node:timers/promises";
import { beforeAll, expect, it, vi } from "vitest";
import { KLOR } from "#lib/utils";
import { ask } from "#modules/com.tarvonel.client.mvc/src/testing/ask";
import {
  AttachFile,
  DeleteAttachments,
  ListAttachments,
  ListOutputDocAttachments,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import { Data, OfflineRecord } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { insertInto } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { currentIdOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import type { CrmRecord } from "#org/crm/records";
import { Rights } from "#org/crm/rights";
import { Refusal } from "#org/refusal";
import type { PrintSettings } from "../../../../../platform/print.ts";
import { FileLine } from "../testing/file-line.ts";
import { signReport } from "../testing/signed-report.ts";
import { startDevice } from "../testing/start-device.ts";

/**
 * Vitest moves `vi.mock` above the imports, so the object that its factory uses has to come from
 * `vi.hoisted` to exist by then. A test holds the server's printing by putting a pending promise
 * in `isFree`; once that resolves, later printing goes straight through again.
 */
const printer = vi.hoisted(() => ({ isFree: Promise.resolve() }));

// what the org would print, with its pictures; printing itself takes seconds
vi.mock("../../../../../platform/print.ts", () => ({
  // The "PDF" is the HTML followed by the text of each picture on a line of its own. A report
  // whose two pictures read "Technician" and "Customer" thus ends with these two lines, which is
  // what `expectMore` looks for.
  async printDocument(html: string, { readPicture }: PrintSettings) {
    // The property is read at the moment of printing, so a test must replace the promise before
    // the document is submitted.
    await printer.isFree;
    const paths = [...html.matchAll(/ src="([^"]*)"/g)].map(([, path]) => path!);
    const pictures = await Promise.all(paths.map((path) => readPicture!(path)));
    return Buffer.from([html, ...pictures.map(String)].join("\n"));
  },
}));

const ORDER = "a0W000000000001EAA";
const VISITS = "ZAVAZ__Visit_Count__c";

const { org, device } = await startDevice();
const line = new FileLine(device);

beforeAll(async () => {
  // Listening has to begin before the device opens, or the event could pass unheard and the wait
  // below would never end.
  const carried = heard("SYNC_ATTACHMENTS_STOPPED");
  await device.open();
  await carried;
  await device.readMetadata();
  KLOR.getClient().addApplicationParameter("klor-mobile", "true");
  // Adds a rule beside the existing one for the order's status, at the same process node, that
  // increases the visit count by 1. A signing that took effect twice would then show as one visit
  // too many, even if there were just one PDF.
  const [{ target_process_node }] = device.read<{ target_process_node: string }>(
    "SELECT target_process_node FROM SFSourceUpdate WHERE source_field_name = 'ZAVAZ__Order_Status__c'",
  ) as [{ target_process_node: string }];
  const visit = { source_field_name: VISITS, action: "Increase", display_value: "1" } as const;
  device.run(insertInto("SFSourceUpdate", { target_process_node, ...visit }));
});

/**
 * The executor of a promise runs at once, so the listener is bound as soon as this is called, not
 * when the result is awaited. Call it before starting whatever fires the event. The binding isn't
 * undone, but later events do nothing, since a promise resolves once.
 */
function heard(name: string): Promise<unknown> {
  return new Promise((resolve) => device.manager.bind(name, resolve));
}

/** Syncs records, and then files, if there are any to transfer. */
async function sync(): Promise<void> {
  // The transfer of files may not start at all, and waiting for its end would then hang. So the
  // flag notes whether it began, and it is read after the device has come to rest.
  let isCarrying = false;
  void heard("SYNC_ATTACHMENTS_STARTED").then(() => {
    isCarrying = true;
  });
  // Both ends are listened for before the sync starts, since a quick transfer of files could be
  // over by the time the records are done.
  const [synced, carried] = [heard("SYNC_STOPPED"), heard("SYNC_ATTACHMENTS_STOPPED")];
  device.manager.startSync({ type: "ONECALLSYNC" });
  await synced;
  await device.comeToRest();
  if (isCarrying) await carried;
}

/**
 * Doesn't wait for the sync to stop, as the power cut is what ends it.
 */
async function syncUntilPowerGoes(): Promise<void> {
  device.manager.startSync({ type: "ONECALLSYNC" });
  await comeBackFromPowerCut();
}

/**
 * Waits until the device has no requests left, cuts the power and starts the device again.
 * Connection and line are restored before it opens, so that it can go on with what it finds in its
 * storage.
 */
async function comeBackFromPowerCut(): Promise<void> {
  await expect.poll(() => device.requestsLeft, { interval: 5 }).toBeLessThanOrEqual(0);
  await device.losePower();
  device.restart();
  device.isConnected = true;
  line.connect();
  await device.open();
}

/**
 * Asks the org through the technician's session, not the device's database. While a test hides an
 * order from the technician, this may not find it either, so such tests lift the restriction
 * before they count.
 */
async function query<Record>(q: string): Promise<Record[]> {
  const address = `/services/data/v35.0/query?q=${encodeURIComponent(q)}`;
  return (await device.technician.get<{ records: Record[] }>(address)).body.records;
}

let signedAt = 0;

/** Nobody signs an order twice in a second. */
async function signOrder(): Promise<void> {
  // If the last report was signed at 5000 ms and it is now 5200, this one is signed at 6000; if it
  // is now 7500, at 7500. The time may run ahead of the real clock, which is why it is kept across
  // tests.
  signedAt = Math.max(Date.now(), signedAt + 1000);
  // Only `Date` is faked. Faked timers would stand still and could block the asynchronous work of
  // signing.
  vi.useFakeTimers({ toFake: ["Date"], now: signedAt });
  try {
    await signReport(ORDER);
  } finally {
    vi.useRealTimers();
  }
}

/** The PDFs of all reports at the order, and how often it was visited. */
async function atTheOrg(recordId = ORDER) {
  // Not limited to PDFs, so that pages or signatures left at the org show up in `names` and make
  // `expectMore` fail.
  const files = await query<{ Id: string; Name: string }>(
    `SELECT Id, Name FROM Attachment WHERE ParentId = '${recordId}' AND Name LIKE 'WO_REPORT%'`,
  );
  const [order] = await query<Record<string, number>>(
    `SELECT ${VISITS} FROM ZAVAZ__Service_Order__c WHERE Id = '${recordId}'`,
  );
  const texts = files.map(({ Id }) =>
    device.technician.get<string>(`/services/data/v60.0/sobjects/Attachment/${Id}/Body`),
  );
  // `Promise.all` keeps the order of its input, so `contents` and `names` match by index.
  const contents = (await Promise.all(texts)).map(({ body }) => String(body));
  return { names: files.map(({ Name }) => Name), contents, visits: order![VISITS]! };
}

/**
 * Each entry overrides the two flags that `CUTS` sets to false, so the empty one is a plain lost
 * connection. Three mishaps at ten points, after 0 to 9 exchanges, make 30 cases.
 */
const MISHAPS = {
  "finds no connection": {},
  "loses its answer": { isAnswerLost: true },
  "ends with the battery": { isAnswerLost: true, isPowerGone: true },
};
/** A document with two signatures takes ten exchanges. */
const CUTS = Object.entries(MISHAPS).flatMap(([mishap, what]) =>
  Array.from({ length: 10 }, (_, after) => ({
    mishap,
    cut: { after, isAnswerLost: false, isPowerGone: false, ...what },
  })),
);

/** The kinds of the reports that the order lists. Each can be shown. */
async function listed(): Promise<string[]> {
  const lists = [ask(ListOutputDocAttachments, { recordId: ORDER }), ask(ListAttachments, { recordId: ORDER })];
  const reports = (await Promise.all(lists)).flatMap((files) =>
    files!.filter(({ name }) => /REPORT/i.test(name ?? "")),
  );
  // Every test that calls this also checks that the files behind the listed reports are really on
  // the device, not just their rows.
  expect(reports.filter(({ file }) => !device.files.has(file.getPath()))).toEqual([]);
  return reports.map(({ type }) => type);
}

it("lists a report once, and none of its signatures, while it goes up and comes back as a PDF", async () => {
  const before = await listed();
  await signOrder();
  const seen: string[][] = [];
  line.meanwhile = async () => void seen.push(await listed());
  await sync();
  line.meanwhile = undefined;
  // Four looks during the transfer must give the same list: the new report once, as its page,
  // ahead of the earlier ones. A signature that was listed, or a page and a PDF side by side,
  // would make a list longer.
  expect(seen).toEqual([1, 2, 3, 4].map(() => ["html", ...before])); // with two signatures
  expect(await listed()).toEqual(["pdf", ...before]);
});

it.each(CUTS)("brings a signed document to the order once when exchange $cut.after $mishap", async ({ cut }) => {
  const before = await atTheOrg();
  const { length } = await listed();
  await signOrder();
  // A copy, so that whatever happens to the cut while it is in use leaves the table of cases
  // alone.
  line.cut = { ...cut };
  if (cut.isPowerGone) await syncUntilPowerGoes();
  else await sync();
  // Proves that the mishap really struck. Without this, a cut set for an exchange that never came
  // would let the case pass untested.
  expect(line.cut).toBeUndefined();
  expect(await listed()).toHaveLength(length + 1);
  await expect.poll(() => device.isConnected).toBe(true);
  // Collects the lengths of the list during the second sync. It may stay empty if nothing was left
  // to transfer; any number other than `length + 1` means that the report was missing or listed
  // twice for a while.
  const seen = new Set<number>();
  line.meanwhile = async () => void seen.add((await listed()).length);
  await sync(); // what was given up goes with the next one
  line.meanwhile = undefined;
  expect([...seen].filter((count) => count !== length + 1)).toEqual([]);
  expect(await listed()).toEqual(Array.from({ length: length + 1 }, () => "pdf"));
  expectMore(1, before, await atTheOrg());
});

it.each(["QuillsheetSignature WHERE html_name NOT IN", "QuillsheetSignature WHERE submitted"])(
  "makes no PDF without its signatures when the device cannot read %s",
  async (refused) => {
    const before = await atTheOrg();
    await signOrder();
    // Reading fails for the whole first sync. A device that took the failure for "no signatures"
    // would have a PDF made without them, and `expectMore` would miss the lines "Customer" and
    // "Technician" in it.
    device.refused = refused;
    await sync();
    await device.comeToRest();
    device.refused = undefined;
    await sync();
    expectMore(1, before, await atTheOrg());
  },
);

it("brings two documents when one is finished while the other goes up", async () => {
  const before = await atTheOrg();
  await signOrder();
  line.meanwhile = async () => {
    // Cleared before signing, or each further exchange would sign yet another report.
    line.meanwhile = undefined;
    await signOrder();
  };
  await sync();
  await sync();
  expectMore(2, before, await atTheOrg());
});

it("brings newer files up while the server still makes a PDF", async () => {
  const before = await atTheOrg();
  let free = () => {};
  printer.isFree = new Promise((resolve) => {
    free = resolve;
  });
  // Printing is held, so the first document stays submitted but unfinished while the second goes
  // up. The count of submitted rows therefore grows from 1 to 2; if the device waited for the
  // first PDF, it would stay at 1 and the poll would time out.
  for (const count of [1, 2]) {
    await signOrder();
    device.manager.startSync({ type: "ONECALLSYNC" });
    const submitted = "SELECT Id FROM QuillsheetHTML WHERE submitted = 'true'";
    await expect.poll(() => device.read(submitted), { timeout: 10_000 }).toHaveLength(count);
  }
  const carried = heard("SYNC_ATTACHMENTS_STOPPED");
  free();
  await carried;
  expectMore(2, before, await atTheOrg());
});

it("has a PDF that the org calls by a name of its own", async () => {
  const before = await listed();
  await signOrder();
  org.ownCode.push(({ object, record }) => {
    // This name still matches the pattern of `listed`, which ignores case, but not the
    // `WO_REPORT%` of `atTheOrg`. So the result can be checked on the device, but not with
    // `expectMore`.
    if (object === "Attachment" && String(record["Name"]).endsWith(".pdf")) record["Name"] = "Report of the visit.pdf";
    return undefined;
  });
  await sync();
  org.ownCode.length = 0;
  expect(await listed()).toEqual(["pdf", ...before]);
});

it("deletes a report for good while the server makes its PDF", async () => {
  const before = [await listed(), await atTheOrg()];
  let free = () => {};
  printer.isFree = new Promise((resolve) => {
    free = resolve;
  });
  await signOrder();
  // Not awaited yet: the sync can't end before `free` is called, so awaiting it here would block
  // the test.
  const synced = sync();
  const submitted = "SELECT Id FROM QuillsheetHTML WHERE submitted = 'true'";
  await expect.poll(() => device.read(submitted), { timeout: 10_000 }).toHaveLength(1);
  await wait(200); // the next request asks for the PDF
  const data = (await ask(ListOutputDocAttachments, { recordId: ORDER }))!;
  await ask(DeleteAttachments, { recordId: ORDER, data });
  free();
  await synced;
  await sync(); // tells the org
  const { names, contents } = await atTheOrg();
  // The visits are taken from the earlier state and so compare with themselves: deleting the
  // report doesn't have to take back the visit.
  expect([await listed(), { ...before[1], names, contents }]).toEqual(before);
});

it.each([2, 5, 8, 11])(
  "has a document or its PDF when the power goes %i requests after its PDF was made",
  async (count) => {
    const before = await atTheOrg();
    const { length } = await listed();
    let free = () => {};
    printer.isFree = new Promise((resolve) => {
      free = resolve;
    });
    await signOrder();
    device.manager.startSync({ type: "ONECALLSYNC" });
    await expect.poll(() => device.read("SELECT Id FROM QuillsheetHTML WHERE submitted = 'true'")).toHaveLength(1);
    await wait(1000); // nothing else is under way
    // Set just before printing is released, once the device is quiet, so that the count covers
    // requests that follow the PDF and none from before.
    device.requestsLeft = count;
    free();
    await comeBackFromPowerCut();
    expect(await listed()).toHaveLength(length + 1);
    await sync();
    expectMore(1, before, await atTheOrg());
  },
);

it.each([
  ["whose answer never arrives", { kind: "answer lost" }],
  ["that the server hasn't made yet", { kind: "nothing to say", times: 1 }],
] as const)("leaves a PDF %s to the next sync", async (_, mishap) => {
  const before = await atTheOrg();
  const { length } = await listed();
  await signOrder();
  org.switches.mishaps = [{ ...mishap, on: "GENERATE_PDF" }];
  org.ownCode.push(({ record }) => {
    if (record["IsDeleted"]) record["ChangedBy"] = "whoever makes the PDFs"; // devices hear what others delete
    return undefined;
  });
  await sync();
  // The row must outlive the failed attempt, since the device needs it to ask for the PDF again.
  expect(device.read("SELECT Id FROM QuillsheetHTML")).toHaveLength(1);
  await sync(); // hears that its parts are gone at the server
  expect(await listed()).toHaveLength(length + 1);
  org.ownCode.length = 0;
  org.switches.mishaps = [];
  await sync();
  expectMore(1, before, await atTheOrg());
});

it("still asks for the PDF of a document that the server has had since an earlier sync, whose answer got lost", async () => {
  const before = await atTheOrg();
  await signOrder();
  const { post } = device.technician;
  // The request still reaches the server, so the document is submitted there. Only the answer is
  // replaced: it returns the documents as they were sent and names the signatures under
  // `DELETE_ID`. The device must ask for the PDF within this same sync.
  device.technician.post = async (path, body, headers) => {
    const answer = await post<never>(path, body, headers);
    if (!String(body).includes('"SUBMIT_DOCUMENT"')) return answer;
    const [documents, signatures] = JSON.parse(String(body)).valueMap;
    return { ...answer, body: { success: true, valueMap: [documents, { ...signatures, key: "DELETE_ID" }] } as never };
  };
  await sync();
  device.technician.post = post;
  expectMore(1, before, await atTheOrg());
});

it("brings the document of an order that the server doesn't know yet", async () => {
  const order = new OfflineRecord({ ZAVAZ__Company__c: "001000000000001AAA" }, "ZAVAZ__Service_Order__c");
  const { change } = await order.writeRecord();
  await Data.writeSyncRecords([change!]);
  await signReport(change!.Id);
  await sync();
  // The order gets its server id during the sync, so the id has to be looked up again afterwards.
  // Its visit count starts empty and must be 1.
  const { names, visits } = await atTheOrg(currentIdOf(change!.Id));
  expect([names, visits]).toEqual([[expect.stringMatching(/pdf$/)], 1]);
});

it("keeps the signed report of an order that the office takes away as it is completed, until it gives the order back", async () => {
  const before = await atTheOrg();
  // The order disappears from the technician's view as soon as its visit count changes, which is
  // what the report itself brings about.
  const isOpen = (record: CrmRecord) => record.Id !== ORDER || record[VISITS] === before.visits;
  const viewing = vi.spyOn(Rights.prototype, "viewOf").mockReturnValue(isOpen);
  await signOrder();
  await sync();
  const told = device.read<{ text: string }>("SELECT error_message AS text FROM ClientSyncConflict");
  // Three messages, for the page and its two signatures.
  expect(told.filter(({ text }) => text.includes("The file stays on this device"))).toHaveLength(3);
  viewing.mockRestore();
  await sync();
  expectMore(1, before, await atTheOrg());
  expect(device.read("SELECT Id FROM ClientSyncConflict UNION SELECT Id FROM ClientSyncLog")).toEqual([]);
});

it("deletes a report whole, as it has said, when the technician gives up a signature that the server refuses", async () => {
  const { names } = await atTheOrg();
  await signOrder();
  org.switches.mishaps = [{ kind: "forbidden", on: "_Customer_" }];
  await sync();
  const refusals = "SELECT error_message FROM ClientSyncConflict";
  expect(device.read(refusals)).toEqual([{ error_message: expect.stringContaining("deletes the whole report") }]);
  org.switches.mishaps = [];
  device.run("UPDATE ClientSyncConflict SET override_flag = 'CLIENT_DELETE'");
  for (const _ of ["deletes it here", "deletes what has gone up"]) {
    const synced = heard("SYNC_STOPPED");
    device.manager.startSync({ type: "ONECALLSYNC" });
    await synced;
  }
  expect((await atTheOrg()).names).toEqual(names);
  const left = ["ClientSyncConflict", "QuillsheetHTML", "QuillsheetSignature"].map(
    (table) => `SELECT Id FROM ${table}`,
  );
  expect(device.read(left.join(" UNION "))).toEqual([]);
});

// The cases cover an order that the server knows, one that it doesn't, a report instead of a
// photo, and a photo taken only after the office has refused twice.
it.each([
  { proof: "photo", isNew: false, sees: "photo.jpg" },
  { proof: "photo", isNew: true, sees: "photo.jpg" },
  { proof: "report", isNew: false, sees: ".pdf" },
  { proof: "photo", isNew: false, sees: "late.jpg" },
])(
  "completes an order by itself where the office wants the $proof first (new: $isNew), and tells only of what is missing still: $sees",
  async ({ proof, isNew, sees }) => {
    const type = "ZAVAZ__Service_Order__c";
    const status = "ZAVAZ__Order_Status__c";
    const save = async (values: Record<string, string>, object = type) => {
      const { isInsert, change } = await new OfflineRecord(values, object).writeRecord();
      await Data.writeSyncRecords(isInsert ? [change!] : [], isInsert ? [] : [change!]);
      return change!.Id;
    };
    const first = await save({ ZAVAZ__Company__c: "001000000000001AAA", [status]: "Open" });
    const isIdle = async () => {
      await expect.poll(() => device.manager.getIsRunning()).toBe(false);
      await device.comeToRest();
    };
    await isIdle();
    if (!isNew) device.manager.startSync({ type: "ONECALLSYNC" });
    await isIdle();
    const Id = currentIdOf(first);
    const tries: unknown[] = [];
    const isWhole = proof === "report"; // records go up with all of their fields
    device.run(`UPDATE MobileDeviceSettings SET value = '${!isWhole}' WHERE setting_id = 'IPAD018_SET016'`);
    // Plays the office. A new file makes it write the file's name into the order's street, and
    // closing is refused until a file whose name ends with `sees` is there. `tries` notes how many
    // files the order had at each attempt to close it.
    org.ownCode.push(({ object, record, before, crm }) => {
      const { Name, ParentId } = record;
      const isFile = object === "Attachment" && !before;
      if (isFile) return () => void crm.update(String(ParentId), { ZAVAZ__Street__c: Name });
      if (object !== type || record[status] !== "Closed") return undefined;
      const files = crm.all("Attachment").filter(({ ParentId }) => ParentId === record.Id);
      tries.push(files.length);
      if (!files.some(({ Name }) => String(Name).endsWith(sees))) throw new Refusal(400, "A proof is missing");
      return undefined;
    });
    const photograph = (name: string) => {
      device.files.picked = { name, content: "x" };
      return ask(AttachFile, { recordId: Id });
    };
    await (proof === "report" ? signReport(Id) : photograph("photo.jpg"));
    const order = await Data.getRecord({ Id });
    order.setValue("Order_Status", "Closed");
    const { change } = await order.writeRecord();
    await Data.writeSyncRecords([], [change!]);
    // an order that waits for its customer's id makes the sync send twice
    await save({ ZAVAZ__Company__c: await save({ Name: "New" }, "Account"), [status]: "Open" });
    const told = new Set<unknown>();
    device.manager.bind("SYNC_STOPPED", () => {
      // Joining text with NULL gives NULL in SQL, so an unset flag has to become an empty string.
      // That is where the trailing space in the second expected reason comes from.
      const refused = "SELECT error_message || ' ' || coalesce(override_flag, '') AS text FROM ClientSyncConflict";
      for (const { text } of device.read(refused)) told.add(text);
    });
    await sync();
    const isLate = sees === "late.jpg";
    if (isLate) {
      await expect.poll(() => told.size, { timeout: 10_000 }).toBe(2);
      await isIdle();
      await photograph(sees);
      await sync();
    }
    const waiting = () => device.read(`SELECT Id FROM ClientSyncLog WHERE Id = '${currentIdOf(first)}'`);
    await expect.poll(waiting, { timeout: 10_000 }).toEqual([]);
    await isIdle();
    org.ownCode.length = 0;
    const isDone = `${status} = 'Closed' AND ZAVAZ__Street__c LIKE '%${sees}'`; // what the org has noted stays there
    const atOrg = await query(`SELECT Id FROM ${type} WHERE Id = '${currentIdOf(first)}' AND ${isDone}`);
    // the reason can be read at once, but leads the technician away from their work only once the files are up
    const reasons = ["A proof is missing CLIENT_OVERRIDE", "A proof is missing "];
    expect([atOrg.length, [...told]]).toEqual([1, reasons.slice(0, isLate ? 2 : 1)]);
    // The first attempt comes before any file and is refused; the second finds the photo or PDF.
    // In the late case, "photo.jpg" doesn't satisfy the office, so the second attempt fails as
    // well and the third succeeds with two files.
    expect(tries).toEqual(isLate ? [0, 1, 2] : [0, 1]);
  },
);

it("completes orders after their files are up once the office has taken one away with its completion", async () => {
  const status = "ZAVAZ__Order_Status__c";
  // Taken before the spy replaces it; otherwise the mock would call itself without end.
  const { viewOf } = Rights.prototype;
  const viewing = vi.spyOn(Rights.prototype, "viewOf").mockImplementation(function (this: Rights, object) {
    const sees = viewOf.call(this, object);
    return (record) => record[status] !== "Closed" && sees(record);
  });
  const [lost, next, begun] = ["a0W000000000006EAA", "a0W000000000007EAA", "a0W000000000008EAA"];
  const came: unknown[] = [];
  org.ownCode.push(({ object, record }) => {
    // An order is noted by its status and a file, which has none, by its name, so `came` shows in
    // which order they arrived.
    if (object === "Attachment" || object === "ZAVAZ__Service_Order__c") came.push(record[status] ?? record["Name"]);
    return undefined;
  });
  KLOR.getClient().addApplicationParameter("klor-mobile", "false");
  line.meanwhile = async (content) => void (content ?? came.push("a file of the server"));
  for (const [Id, value] of [
    [lost, "Closed"],
    [next, "Closed"],
    [begun, "On Site"],
  ] as const) {
    const file = { ParentId: ORDER, Name: "plan.jpg", Body: btoa("x") };
    // Gives the device something to download, to show that the completion doesn't wait for the
    // server's files. It is posted before `came` is emptied, so its own arrival isn't counted.
    if (Id === next) await device.technician.post("/services/data/v60.0/sobjects/Attachment", file);
    came.length = 0;
    device.files.picked = { name: `${Id}.jpg`, content: "x" };
    await ask(AttachFile, { recordId: Id });
    const order = await Data.getRecord({ Id });
    order.setValue("Order_Status", value);
    const { change } = await order.writeRecord();
    await Data.writeSyncRecords([], [change!]);
    await sync();
    await expect.poll(() => device.read(`SELECT Id FROM ClientSyncLog WHERE Id = '${Id}'`)).toEqual([]);
    await expect.poll(() => device.manager.getIsRunning()).toBe(false);
    await device.comeToRest();
    if (Id === next) await expect.poll(() => came).toEqual([`${Id}.jpg`, "Closed", "a file of the server"]);
    if (Id === begun) expect(came).toEqual(["On Site", `${Id}.jpg`]); // the office needn't wait for photos to hear of it
  }
  org.ownCode.length = 0;
  line.meanwhile = undefined;
  KLOR.getClient().addApplicationParameter("klor-mobile", "true");
  viewing.mockRestore();
  const done = `SELECT Id FROM ZAVAZ__Service_Order__c WHERE ${status} = 'Closed' AND Id IN ('${lost}', '${next}')`;
  expect(await query(done)).toHaveLength(2);
  const photos = async () => (await query<CrmRecord>("SELECT Name FROM Attachment WHERE Name LIKE 'a0W%.jpg'")).length;
  // The photo of the first order is still missing: that order was hidden once it was closed. The
  // pattern leaves out "plan.jpg".
  expect(await photos()).toBe(2);
  await sync(); // the office shares the first order again, and its photo follows
  expect(await photos()).toBe(3);
});

it("completes an order whose photo the office refuses, also where completed orders take no files any more", async () => {
  const status = "ZAVAZ__Order_Status__c"; // the device has learnt from earlier orders which status comes too late for files
  const isOpen = `${status} = 'Open' AND Id NOT LIKE '%local%' AND Id <> '${ORDER}'`;
  const [{ Id }] = device.read<{ Id: string }>(`SELECT Id FROM ZAVAZ__Service_Order__c WHERE ${isOpen}`) as [
    { Id: string },
  ];
  org.ownCode.push(({ object, record }) => {
    if (object === "Attachment" && record["Name"] === "huge.jpg") throw new Refusal(400, "This file is too large");
    return undefined;
  });
  device.files.picked = { name: "huge.jpg", content: "x" };
  await ask(AttachFile, { recordId: Id });
  const order = await Data.getRecord({ Id });
  order.setValue("Order_Status", "Closed");
  const { change } = await order.writeRecord();
  await Data.writeSyncRecords([], [change!]);
  await sync();
  const isClosed = `SELECT Id FROM ZAVAZ__Service_Order__c WHERE Id = '${Id}' AND ${status} = 'Closed'`;
  await expect.poll(() => query(isClosed), { timeout: 10_000 }).toHaveLength(1);
  await expect.poll(() => device.manager.getIsRunning()).toBe(false);
  await device.comeToRest();
  org.ownCode.length = 0;
  // Removes the refused photo from the device again. The next test expects exactly one message
  // about conflicts, so none may remain from here.
  const data = (await ask(ListAttachments, { recordId: Id }))!.filter(({ name }) => name === "huge.jpg");
  await ask(DeleteAttachments, { recordId: Id, data });
});

it("goes on telling what the office no longer takes when a photo of the same order goes up", async () => {
  const closed = { a0W: [{ name: "ZAVAZ__City__c", label: "City", type: "string" }] };
  // Puts the device in the state of having learnt that the city of such orders is closed, without
  // having to provoke that at the org first.
  device.run(
    insertInto("ClientCache", { key: "CLOSED_FIELDS", value: JSON.stringify({ fields: closed, unsent: {} }) }),
  );
  const order = await Data.getRecord({ Id: ORDER });
  order.setValue("ZAVAZ__City__c", "Ring twice");
  const { change } = await order.writeRecord();
  await Data.writeSyncRecords([], [change!]);
  device.files.picked = { name: "door.jpg", content: "x" };
  await ask(AttachFile, { recordId: ORDER });
  await sync();
  await device.comeToRest();
  const told = device.read("SELECT error_message AS text, override_flag AS choice FROM ClientSyncConflict");
  expect(told).toEqual([{ text: expect.stringContaining('City "Ring twice"'), choice: "" }]);
});

it("keeps the page of a report for whoever may not look at the org's files, until they delete it", async () => {
  const configure = async () => {
    const configured = heard("SYNC_STOPPED");
    device.manager.startSync({ type: "CONFIG" });
    await configured;
  };
  const before = await listed();
  // Taken before signing, so that the comparison at the end shows that deleting the report removes
  // its page from storage too, not just from the list.
  const files = [...device.files.keys()];
  org.switches.mishaps = [{ kind: "forbidden", on: "Attachment" }];
  await configure();
  device.run("DROP TABLE Attachment"); // as on a device that has never heard of files
  await device.readMetadata();
  org.switches.mishaps = [`"Attachment"`, "FROM Attachment"].map((on) => ({ kind: "forbidden", on }));
  await signOrder();
  await sync();
  await sync();
  org.switches.mishaps = [];
  expect(await listed()).toEqual(["html", ...before]);
  expect(device.read("SELECT Id FROM QuillsheetHTML UNION SELECT Id FROM QuillsheetSignature")).toEqual([]);
  const data = (await ask(ListAttachments, { recordId: ORDER }))!.filter(({ type }) => type === "html");
  await ask(DeleteAttachments, { recordId: ORDER, data });
  expect([...device.files.keys()]).toEqual(files);
  await configure(); // brings the table back
});

type State = Awaited<ReturnType<typeof atTheOrg>>;

/** Expects `count` more reports, each with its signatures, and as many more visits of the order. */
function expectMore(count: number, before: State, { names, contents, visits }: State): void {
  expect([names.length - before.names.length, visits - before.visits]).toEqual([count, count]);
  expect(names.filter((name) => !name.endsWith(".pdf"))).toEqual([]);
  // Takes the newest reports, which relies on the org listing them last. `count` must be at least
  // 1, as `slice(-0)` would return all of them.
  for (const content of contents.slice(-count)) {
    // With the `m` flag the name must fill a whole line, as the printed text of a signature does.
    // The same word inside a line of the page wouldn't count.
    for (const signature of ["Customer", "Technician"]) expect(content).toMatch(new RegExp(`^${signature}$`, "m"));
  }
  expect(device.read("SELECT Id FROM QuillsheetHTML UNION SELECT Id FROM QuillsheetSignature")).toEqual([]);
  // nor do their parts stay among the files of the order
  const parts =
    "SELECT name FROM SFAttachments WHERE name LIKE 'WO\\_REPORT\\_%' ESCAPE '\\' AND name NOT LIKE '%.pdf'";
  expect(device.read(parts)).toEqual([]);
}
