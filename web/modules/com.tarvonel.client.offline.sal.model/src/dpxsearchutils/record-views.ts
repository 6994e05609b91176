import { KLOR, type Outcome, withFallback } from "#lib/utils";
import { translateWords } from "#toolkit/core/texts";
import { noteRecent } from "../recentsoperations/note-recent.ts";
import { getConsole, type LaunchOptions } from "../utils/colleagues.ts";
import { Data, MetaData, type OfflineRecord } from "../utils.ts";
import type { PlatformSpecifics } from "./platform-specifics.ts";

/** The record to open. If `objectName` is missing, the object follows from the record's id. */
export interface RecordToOpen {
  key: string;
  objectName?: string;
}

/** Chooses the view. An office may do so in its own way. */
type Opener = Pick<PlatformSpecifics, "__getProcessId">;

const NO_VIEW = "View not configured for this record. Please contact your system administrator.";
const NOT_HERE = "This record is not on this device.";

/** Shows a record in its view, on top of the current screen, and adds it to the recently opened records. */
export async function openRecord(opener: Opener, { key: recordId, objectName: named }: RecordToOpen): Promise<void> {
  const objectName = named || objectOf(recordId);
  const isInList = objectName === "Task" && Boolean(getConsole()!.getAppConfig("tasks"));
  const options = await readView(opener, recordId, objectName, isInList);
  if (!options.KLOR_processId) return void getConsole()!.launchConsoleApp("tasks", {});
  noteRecent(recordId, "VIEW", objectName);
  getConsole()!.launchConsoleApp("dpxdelivery", options);
}

/** Shows a record in its view, in place of the current screen. */
export async function replaceByRecord(opener: Opener, recordId: string): Promise<void> {
  const options = await readView(opener, recordId, objectOf(recordId));
  const states = KLOR.getClient().getServiceInstance("com.tarvonel.client.statemanager");
  (states as { replaceState(state: object): void }).replaceState({ app: "dpxdelivery", options });
}

export function objectOf(recordId: string): string {
  return MetaData.getTableForId(recordId) ?? "";
}

/** Finds the view in which the record opens, if there is one. */
export function findView(record: OfflineRecord, objectName: string): Outcome<string | undefined> {
  const request = { objectName, record, processType: "VIEW RECORD", considerDefaultView: true };
  return MetaData.getQualifiedProcessesForRecord(request).then(([process]) => process?.process_unique_id);
}

/** Tells the technician that a record can't be shown, and fails once they have read it. */
export async function refuse(reason = NO_VIEW): Promise<never> {
  const text = translateWords(reason);
  await new Promise((handler) =>
    getConsole()!
      .getApplicationMessageUIHandler()
      .showMessage({ type: "INFO", text, buttons: ["OK"], handler, backAnswers: true }),
  );
  throw new Error(text);
}

async function readView(
  opener: Opener,
  recordId: string,
  objectName: string,
  canLackView = false,
): Promise<LaunchOptions> {
  const record = await withFallback(Data.getRecord({ Id: recordId, convertPicklists: true }), () => refuse(NOT_HERE));
  const processId =
    (await opener.__getProcessId(record, objectName, undefined, true)) ?? (canLackView ? undefined : await refuse());
  return { KLOR_processId: processId, KLOR_recordId: recordId, KLOR_record: record };
}
