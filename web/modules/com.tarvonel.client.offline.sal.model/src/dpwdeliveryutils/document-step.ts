/** Steps that make a document for the record: with the device's report if there is one, otherwise on a page of its own. */
import { escapeMarkup, isTrue, KLOR, packageField } from "#lib/utils";
import { translateWords } from "#toolkit/core/texts";
import { announceChangedFiles } from "../dpxdeliveryoperations/files/announce-changed-files.ts";
import { NOT_STORED } from "../dpxopdocdeliveryutils.ts";
import type { Qualification } from "../impl/platform-specifics.ts";
import { Facade } from "../nativeservice.ts";
import { getConsole } from "../utils/colleagues.ts";
import { copyReport } from "../utils/files/copy-report.ts";
import { addFile, timeForId } from "../utils/files/new-files.ts";
import { statementsForAttachment } from "../utils/files/store-attachment.ts";
import type { ProcessWithMappings } from "../utils/meta-data/processes.ts";
import { logger } from "../utils/query.ts";
import { Data, MetaData, type OfflineRecord } from "../utils.ts";
import { chooseDocument } from "./choose-document.ts";
import { orNone } from "./or-none.ts";
import { failure, notSynced, processNotFound, tell } from "./step-failure.ts";
import { sfProcessIdOf, type TappedStep } from "./tapped-step.ts";

export async function openDocument(step: TappedStep): Promise<void> {
  const { recordId, record: known } = step.getRoot();
  if (!recordId) return tell(notSynced());
  const record = known ?? (await Data.getRecord({ Id: recordId }));
  const [process] = await orNone(MetaData.getProcess({ salesforceProcessId: sfProcessIdOf(step) }));
  if (!process) return tell(processNotFound());
  const isChoice = packageField(step.getData().actionDef, "Select_Template_At_Runtime__c");
  const template = isChoice ? await chooseDocument(step) : process.process_unique_id;
  if (!template || !(await isQualified(record, process))) return;

  const report = await makeReport(recordId, template);
  if (report) return keepReport(report, process, recordId, record);
  getConsole()!.launchConsoleApp("dpxopdocdelivery", {
    KLOR_processId: process.process_unique_id,
    KLOR_recordId: recordId,
    KLOR_record: record,
    KLOR_selectTplAtRuntime: isChoice,
  });
}

/** If the record isn't ready for the document, tells the technician why. */
async function isQualified(record: OfflineRecord, { process_unique_id }: ProcessWithMappings): Promise<boolean> {
  const pages = KLOR.getClient().getServiceInstance("com.tarvonel.client.platformspecifics")!;
  const { isQualified, errorMessage = "" } = await new Promise<Qualification>((answer) =>
    pages.getQualificationInfo(null, record, process_unique_id, answer),
  );
  if (!isQualified) {
    getConsole()!
      .getApplicationMessageUIHandler()
      .showMessage({ type: "ERROR", text: escapeMarkup(errorMessage) });
  }
  return isQualified;
}

/** Returns the path of the report, or nothing if the device makes none. */
async function makeReport(recId: string, processId: string): Promise<string | undefined> {
  try {
    const { success, fileLocation } = await Facade.createReportRequest().execute({ recId, processId });
    return isTrue(success) ? fileLocation : undefined;
  } catch {
    return undefined;
  }
}

/** Attaches the report to the record as a file, which the next sync uploads. */
async function keepReport(report: string, process: ProcessWithMappings, recordId: string, record: OfflineRecord) {
  try {
    await addFile(() => attach(report, process, recordId, record));
  } catch (reason) {
    logger().error(reason);
    return tell(failure(translateWords(NOT_STORED, { name: escapeMarkup(process.process_name) })));
  }
  getConsole()?.getSyncImpl?.()?.performAggressiveSync();
  announceChangedFiles(recordId);
}

/** Stores the file together with the process's changes to the record: both, or neither. */
async function attach(report: string, process: ProcessWithMappings, recordId: string, data: OfflineRecord) {
  const { file, size } = await copyReport(report);
  const name = process.process_name + (/\.[^.]*$/.exec(file)?.[0] ?? "");
  const Id = `local_${timeForId()}`;
  const alongside = () => statementsForAttachment({ Id, recordId, name, file, size });
  await Data.executeSourceUpdateMapping({ processId: process.process_id, data, alongside });
}
