/*
 * Signs and finishes documents on a simulated device, then reads its tables and files to check
 * that a stored document, its signatures and the change of its order stay together. The setup
 * gives an order a counter of 3 and a process that raises it by 1 on finishing. The helpers sign
 * and finish drive the code, and state sums up what it left behind. The last tests of finishing
 * repeat it with one more request allowed each round, until a round gets through undisturbed.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { Deferred, KLOR } from "#lib/utils";
import { ask } from "#modules/com.tarvonel.client.mvc/src/testing/ask";
import { keyOfEntries, keyOfReadText } from "../dpxopdocdeliveryutils/document-drafts.ts";
import { DocumentUtils } from "../dpxopdocdeliveryutils.ts";
import { Facade } from "../nativeservice.ts";
import { TestDevice } from "../testing/device.ts";
import { CountUnsentRecords } from "../toolspagesoperations.ts";
import { getConsole } from "../utils/colleagues.ts";
import { logInterruptedWrites } from "../utils/data/writing/interrupted-writes.ts";
import { addOpenRecordRemoteId } from "../utils/sync-data/open-records.ts";
import { OfflineRecord } from "../utils.ts";
import { CaptureSignature, Finalize } from "./finish-document.ts";
import type { CapturedSignature, SignatureDialogRequest } from "./requests.ts";

const ORDER = "ZAVAZ__Service_Order__c";
const recordId = "a0W000000000001AAA";
const processId = "REPORT";
/**
 * The space and the slash in uniqueName are deliberate test input, since the name becomes part of
 * a file name.
 */
const PLACE = { processId, recordId, uniqueName: "Customer signature/1", imgHeight: "96px", imgWidth: "320px" };

let device: TestDevice;
beforeEach(async () => {
  device = await TestDevice.start();
  KLOR.getClient().addApplicationParameter("klor-mobile", "true");
  device.fill(ORDER, [{ Id: recordId, ZAVAZ__Latitude__c: 3 }]);
  device.fill("SFProcess", [{ process_unique_id: processId, process_id: "a2P1", process_name: "Report" }]);
  device.fill("SFProcessComponent", [{ Id: "C1", process_id: "a2P1" }]);
  // The latitude serves as a plain counter here: finishing a document increases it by 1, so 4
  // means that the change was made once and 5 that it was made twice.
  const source_field_name = "ZAVAZ__Latitude__c";
  device.fill("SFSourceUpdate", [
    { target_process_node: "C1", source_field_name, action: "Increase", display_value: "1" },
  ]);
});
// Clocks and spies are put back even after a failed test, so that a frozen date or a full disk
// doesn't reach the next one.
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  device.stop();
});

/** Resolves with the signature that the document gets, or with nothing if the dialog was dismissed. */
async function sign(data?: string, place = PLACE, success = true): Promise<CapturedSignature | undefined> {
  let captured: CapturedSignature | undefined;
  const callback = (signature: CapturedSignature) => {
    captured = signature;
  };
  // Without data the pad was emptied, which differs from a dismissed dialog, where success is
  // false.
  const drawn = { ...place, watermark: "", callback, handler: () => {}, success, data, isBase64Encoded: Boolean(data) };
  await new DocumentUtils().onCaptureHtmlSignatureComplete(drawn);
  return captured;
}

/** Resolves with the reason if the document can't be stored and its page stays open. */
async function finish(
  Id = recordId,
  sourceRecord: OfflineRecord | null = new OfflineRecord({ Id, ZAVAZ__Latitude__c: 3 }, ORDER),
): Promise<string | undefined> {
  return new Promise((resolve) => {
    // The two handlers settle the same promise: closing gives undefined, failing gives the
    // message. Only the first call counts.
    const requestClose = { handler: () => resolve(undefined) };
    const document = {
      processId,
      recordId: Id,
      htmlContent: "<style>p{}</style><p>Done</p>",
      sourceRecord,
      requestClose,
    };
    new Finalize().performAsync({ ...document, requestFailed: { handler: resolve } });
  });
}

/** Returns how often the record was changed, the files of the finished documents, and which documents have signatures. */
function state() {
  const [order] = device.read<{ visits: number }>(`SELECT ZAVAZ__Latitude__c AS visits FROM ${ORDER}`);
  // A document counts if it waits for the server as HTML that isn't submitted, or if it is an
  // attachment with an entry in the sync log. An attachment without such an entry would not be
  // sent, so it isn't counted.
  const documents = device.read<{ path: string }>(
    `SELECT '{UploadDirectory}/' || name AS path FROM QuillsheetHTML WHERE submitted IS NULL
     UNION SELECT file_path FROM SFAttachments JOIN ClientSyncLog ON ClientSyncLog.Id = SFAttachments.Id`,
  );
  const signatures = device.read<{ path: string }>(
    "SELECT '{UploadDirectory}/' || html_name AS path FROM QuillsheetSignature",
  );
  return {
    visits: order!.visits,
    documents: documents.map(({ path }) => path),
    signed: signatures.map(({ path }) => path),
  };
}

it("keeps one signature for each place until its document is finished", async () => {
  const first = await sign(btoa("first"));
  expect(first).toMatchObject({ uniqueName: PLACE.uniqueName, width: "320px", height: "96px" });
  const second = await sign(btoa("second"));
  const other = await sign(btoa("other"), { ...PLACE, uniqueName: "Technician" });
  // The second signature replaces the file of the first, since both have the same place, while the
  // one for "Technician" is kept beside it.
  expect([...device.files]).toEqual([
    [second!.path, "second"],
    [other!.path, "other"],
  ]);
  expect(second!.path).toMatch(/^[^/]+\/REPORT_Customer_signature_1_\d+\.png$/);
  // A dismissed dialog gives no answer and changes nothing, but an emptied pad removes the stored
  // signature. That leaves just "other".
  expect(await sign(btoa("x"), PLACE, false)).toBeUndefined();
  expect(await sign(undefined)).toEqual({ uniqueName: PLACE.uniqueName });
  expect([...device.files.values()]).toEqual(["other"]);
  await finish();
  // This one is drawn after the finish, so it belongs to no finished document and the clearing
  // must remove it. The signature "other" went with the document and has to survive.
  await sign(btoa("given up"));
  await new DocumentUtils().clearOrphanSignatures();
  expect([...device.files.values()]).toEqual(["other", expect.stringContaining("<p>Done</p>")]);
  expect(state().signed).toEqual(state().documents);
});

it.each(["Please sign again", "no space left"])("tells of a signature that could not be stored: %s", async (advice) => {
  const shown: { text: string }[] = [];
  const showMessage = (message: { text: string }) => shown.push(message);
  Object.assign(getConsole()!, { getApplicationMessageUIHandler: () => ({ showMessage }) });
  // One case fails at the table and the other at the file. Either way the pad's answer has no path
  // and no file may be left over.
  if (advice === "Please sign again") device.run("DROP TABLE QuillsheetSignature");
  else {
    vi.spyOn(device.files, "set").mockImplementation(() => {
      throw new Error("FileIO Error Code: 10");
    });
  }
  expect(await sign(btoa("x"))).toEqual({ uniqueName: PLACE.uniqueName });
  expect([device.files.size, shown]).toEqual([0, [{ type: "ERROR", text: expect.stringContaining(advice) }]]);
});

it("keeps the earlier signature when there is no room for a new one", async () => {
  const showMessage = vi.fn();
  Object.assign(getConsole()!, { getApplicationMessageUIHandler: () => ({ showMessage }) });
  const first = await sign(btoa("first"));
  // Only the next write fails, so the document itself can still be stored below with the first
  // signature.
  vi.spyOn(device.files, "set").mockImplementationOnce(() => {
    throw new Error("FileIO Error Code: 10");
  });
  expect(await sign(btoa("second"))).toEqual(first);
  expect(showMessage).toHaveBeenCalledOnce();
  expect([...device.files.values()]).toEqual(["first"]);
  await finish();
  expect(state().signed).toEqual(state().documents);
});

it("uncovers the page when a PDF never comes", async () => {
  KLOR.getClient().addApplicationParameter("klor-mobile", "false");
  // Just these two are faked, so that the time limit can be skipped while the rest of the clock
  // runs on.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const execute = vi.fn(() => new Deferred());
  vi.spyOn(Facade, "createPDFRequest").mockReturnValue({ execute } as never);
  const finished = finish();
  // The request must be under way before the clock is moved, or the time would pass before
  // anything waits for the PDF.
  await vi.waitUntil(() => execute.mock.calls.length > 0);
  vi.advanceTimersByTime(120_000);
  expect(await finished).toBe('The document "Report" could not be stored');
});

it("keeps a signed document also when a new configuration has no such process any more", async () => {
  await sign(btoa("ink"));
  device.run("DELETE FROM SFProcess");
  expect(await finish()).toBeUndefined();
  // Without the process there is no rule that raises the counter, so it stays at 3, but the
  // document and its signature are stored all the same.
  expect(state()).toMatchObject({ visits: 3, documents: [expect.any(String)], signed: state().documents });
});

it("changes the record of a document that was opened with nothing but its id", async () => {
  expect(await finish(recordId, null)).toBeUndefined();
  expect(state()).toMatchObject({ visits: 4, documents: [expect.any(String)] });
});

it("keeps a document with its order when the server gives that an id meanwhile", async () => {
  const localId = "a0W_local_7_1";
  await sign(btoa("ink"), { ...PLACE, recordId: localId });
  // From here on both ids mean the same order. The second signature still comes in under the local
  // id and must replace the first.
  addOpenRecordRemoteId(localId, recordId);
  await sign(btoa("new ink"), { ...PLACE, recordId: localId });
  expect(await finish(localId)).toBeUndefined();
  const tables = ["QuillsheetHTML", "QuillsheetSignature"].map((table) => `SELECT record_id FROM ${table}`);
  // UNION ALL keeps equal rows, so two rows prove one document and one signature. A plain UNION
  // would merge them and hide a duplicate.
  expect(device.read(tables.join(" UNION ALL "))).toEqual([{ record_id: recordId }, { record_id: recordId }]);
  expect(state().visits).toBe(4);
});

it("forgets the documents that were open when the device went off, once another one is opened", async () => {
  const document = { processId, recordId };
  // Two drafts must stay: one of another kind, and the one of the document that is being opened.
  // The draft of the other order's document has to go.
  const others = ["DRAFT.POST.a0W1.new", `DRAFT.${keyOfReadText(document)}`];
  const closed = `DRAFT.${keyOfReadText({ processId, recordId: "a0W000000000002AAA" })}`;
  device.fill(
    "ClientCache",
    [...others, closed].map((key) => ({ key, value: "{}" })),
  );
  await new DocumentUtils().clearOrphanSignatures(document);
  expect(device.read("SELECT key FROM ClientCache ORDER BY key")).toEqual(others.map((key) => ({ key })));
});

it("begins no other document with what was typed into a finished one, even if the power goes before its page closes", async () => {
  device.fill("ClientCache", [{ key: `DRAFT.${keyOfEntries({ processId, recordId })}`, value: "{}" }]);
  await finish();
  expect(device.read("SELECT key FROM ClientCache WHERE key LIKE 'DRAFT.%'")).toEqual([]);
});

it("counts a document that was open when the device went off as unsent work only once somebody has signed it", async () => {
  const count = () => ask(CountUnsentRecords, {});
  // Having been opened leaves a draft of the text but no work of the technician's, so the count
  // stays 0 until the signature makes it 1.
  device.fill("ClientCache", [{ key: `DRAFT.${keyOfReadText({ processId, recordId })}`, value: "{}" }]);
  expect(await count()).toBe(0);
  await sign(btoa("ink"));
  expect(await count()).toBe(1);
});

it.each([
  { maker: "server", mishap: "the power goes" },
  { maker: "server", mishap: "the disk is full" },
  { maker: "device", mishap: "the power goes" },
  { maker: "device", mishap: "the disk is full" },
])("finishes a document for the $maker once, with the change of its record, whenever $mishap", async (given) => {
  KLOR.getClient().addApplicationParameter("klor-mobile", String(given.maker === "server"));
  vi.useFakeTimers({ toFake: ["Date"] });
  let isDone = false;
  // Round 0 allows no request, round 1 allows one, and so on, so that finishing is cut off at each
  // of its steps in turn.
  for (let requests = 0; !isDone; requests++) {
    // Each round gets its own second, so round 2 runs at 08:00:02 and shares no time with the one
    // before.
    vi.setSystemTime(Date.UTC(2026, 4, 5, 8, 0, requests));
    await new DocumentUtils().clearOrphanSignatures();
    await sign(btoa("ink"));
    const before = state();
    // Set after the signing, so that the mishap strikes in the finishing and not before it.
    device.requestsLeft = requests;
    const reason = await finish();
    // This must be read before the limit is lifted below, since infinity would pass as done in the
    // first round. A negative number means that the requests ran out.
    isDone = device.requestsLeft >= 0;
    if (given.mishap === "the power goes") device.restart();
    device.requestsLeft = Number.POSITIVE_INFINITY;
    // Interrupted writes are completed or dropped here, which needs the restarted device and its
    // unlimited requests.
    await logInterruptedWrites();

    const { visits, documents, signed } = state();
    const added = documents.filter((path) => !before.documents.includes(path));
    // A reason promises that nothing was stored, and no reason that exactly one document was. The
    // counter has to rise by the same number, and each new document needs its file.
    expect(added).toHaveLength(reason ? 0 : 1);
    expect(visits - before.visits).toBe(added.length);
    expect(added.filter((path) => !device.files.has(path))).toEqual([]);
    if (given.maker === "server") expect(signed.filter((path) => added.includes(path))).toEqual(added);
  }
  // Guards against a loop in which nothing was ever stored, where the comparisons above would hold
  // for empty lists.
  expect(state().documents.length).toBeGreaterThan(0);
  // However many rounds raised the counter, the order has a single update in the log.
  expect(device.read(`SELECT operation FROM ClientSyncLog WHERE Id = '${recordId}'`)).toEqual([
    { operation: "update" },
  ]);
});

it("changes the record of each finished document, whichever single request fails", async () => {
  vi.useFakeTimers({ toFake: ["Date"] });
  for (let requests = 0, isDone = false; !isDone; requests++) {
    vi.setSystemTime(Date.UTC(2026, 4, 5, 8, 0, requests));
    // Unlike in the test above, the requests after the failing one work again, so a half-done
    // finish could carry on and must still keep both in step.
    device.requestsBeforeFailure = requests;
    await finish();
    isDone = device.requestsBeforeFailure >= 0;
    const { visits, documents } = state();
    // No round is compared with the one before: the counter starts at 3, so two stored documents
    // must make it 5.
    expect(visits, `request ${requests} fails`).toBe(3 + documents.length);
  }
});

// The screen is used only if the setting is "html" and no pad reports itself. An undefined pad
// stands for a check that never answers, which must not block the signing.
it.each([
  { setting: "html", pad: "False", path: "drawn" },
  { setting: "html", pad: undefined, path: "drawn" },
  { setting: "html", pad: "True", path: "C:/signed.png" },
  { setting: undefined, pad: "False", path: "C:/signed.png" },
])("lets sign on the screen or on a pad (setting: $setting, pad: $pad)", async ({ setting, pad, path }) => {
  KLOR.getClient().addApplicationParameter("klor-dpx-opdoc-sig-capture", setting);
  const answering = (data?: object) => ({ execute: () => (data ? new Deferred().resolve(data) : new Deferred()) });
  vi.spyOn(Facade, "createSignatureDeviceCheckRequest").mockReturnValue(
    answering(pad ? { data: pad } : undefined) as never,
  );
  // The pad gives a path with a backslash, and the answer is expected with a forward slash.
  vi.spyOn(Facade, "createSignatureCaptureRequest").mockReturnValue(
    answering({ fileLocation: "C:\\signed.png" }) as never,
  );
  // Plays the dialog by answering at once. The watermark must end in a number, a space, an
  // optional word and three spaces, as "8:30 PM" with three spaces after it would.
  getConsole()!.bind("DPXOPDOCDELIVERY.CAPTURE_HTML_SIGNATURE", ({ data }) => {
    const { request } = data as { request: SignatureDialogRequest };
    expect(request.watermark).toMatch(/\d \S* {3}$/);
    request.callback?.({ uniqueName: request.uniqueName, path: "drawn" });
  });
  expect(await ask(CaptureSignature, PLACE)).toMatchObject({ uniqueName: PLACE.uniqueName, path });
});
