/*
 * Stores a page's header and lines in one save, together with the source records that they change.
 * Everything is first worked out in memory: the requests to write, then the source updates, which
 * may alter those same requests in place. A single call of writeTogether does the writing, and its
 * outcome decides which deleted lines and origins the page data remembers, what is logged for the
 * sync and whose files are deleted. Records that fail don't stop these steps: they come back as an
 * error text beside the values, and the closing message and sync are then left out.
 */
import { KLOR, packageField, withFallback } from "#lib/utils";
import { type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { translateWords } from "#toolkit/core/texts";
import { Module } from "../../impl/activator.ts";
import type { DPXDeliveryData } from "../../impl/delivery-data.ts";
import type { TransactionRecord } from "../../impl/page-data.ts";
import { getConsole } from "../../utils/colleagues.ts";
import { storedPart } from "../../utils/data/writing/column-values.ts";
import type { WriteRequest } from "../../utils/data/writing/write-record.ts";
import { type BundleOutcome, writeTogether } from "../../utils/data/writing/write-together.ts";
import { getProcess } from "../../utils/meta-data/processes.ts";
import { writeSyncRecords } from "../../utils/sync-data/change-log.ts";
import { currentIdOf } from "../../utils/sync-data/open-records.ts";
import { type WebServiceInfo, webServiceStatements } from "../../utils/sync-data/web-service-log.ts";
import { deleteFilesOfUnsaved } from "../files/delete-attachments.ts";
import { logger } from "../logger.ts";
import { takeTimes } from "../page-data/event-times.ts";
import type { EventRecord, PageDescription, PageLayoutDocument } from "../page-layout.ts";
import { getProcessComponents } from "../process-components.ts";
import { laterStatus } from "./first-status.ts";
import { noteSources, originIn, pageOrigins } from "./origins.ts";
import { type RecordsToSave, recordsOf } from "./records-to-save.ts";
import { namesOfReferences } from "./reference-names.ts";
import { failureText } from "./save-failures.ts";
import type { SaveState } from "./save-state.ts";
import { type ChangedSource, changeSource, changeSources } from "./source-object-update.ts";

type Save = Ask<"DPXDELIVERY.SAVE_TARGETRECORD">;

/**
 * Kept in English here and translated only when a hidden record is reported.
 */
const HIDDEN = "You may no longer see this, so your change can't be stored";

/** Writes what was changed on a page into the local database, and logs it for the next data sync. */
export class SaveTargetRecord extends Operation<"DPXDELIVERY.SAVE_TARGETRECORD"> {
  protected override async perform(given: Save): Promise<SaveState> {
    // The steps below use this copy, because its layout has been filled up with the `stringMap`
    // that changedSources goes through.
    const save = { ...given, metadata: await wholeLayout(given) };
    const { data, metadata } = save;
    const { processId = "" } = save.additionalInfo;
    const actionTime = Date.now();
    // errors that concern the whole save come up here, before anything is written
    const records = await recordsOf(data, metadata);
    // The header must stay first: `requests[0]` is taken below as the record for the web services
    // and for the returned state.
    const requests = [records.header, ...records.lines.map(({ request }) => request)];
    // Going through the method lets a subclass that overrides it take part in every single update.
    const update: typeof changeSource = (...sources) => this.executeOneSourceObjectUpdate(...sources);
    // This has to come before the writing, since a source that is itself on the page gets its
    // update inside its own request. An error here is logged and thrown on, so nothing is written.
    const changed = await changedSources(save, requests, update).catch((reason) => {
      logger().error(`ERROR IN executeSourceToTargetMappings: ${reason}`);
      throw reason;
    });
    // Sources that the page writes itself are already among the requests and would otherwise be
    // written twice.
    const sources = changed.filter(({ request }) => !requests.includes(request));

    const actions = this.getWebServiceActions(metadata.page.header?.pageEvents);
    const outcome = await writeTogether({
      requests: [...requests, ...records.removed.map(({ request }) => request)],
      afterwards: sources.map(({ request }) => request),
      // The draft is forgotten only if the write is whole and no record was hidden. Otherwise it
      // stays, as part of the input isn't stored.
      also: (writes, isWhole) => {
        const isSaved = isWhole && records.hidden.length === 0;
        const others = [
          ...namesOfReferences(writes, requests, records.describes),
          ...(isSaved && save.draft ? [save.draft.forgetting] : []),
        ];
        if (actions.length === 0) return others;
        const recordId = currentIdOf(requests[0]!.data.Id!);
        const info = { recordId, processId, processType: metadata.response.dpxProcessType, actionTime, actions };
        // Without a console the last argument is simply undefined, and the statements are still
        // made.
        return [...others, ...webServiceStatements(info, getConsole()?.getSyncImpl?.()?.isSuccessiveSyncEnabled())];
      },
    });

    logFailures(outcome, sources);
    const { header } = records;
    // The header is paired with the page's raw values and each line with its own record. Event
    // times are taken only for records that were written, so a failed one keeps its times for
    // another try.
    for (const { request, record } of [{ request: header, record: data.getRawValues() }, ...records.lines]) {
      if (!outcome.failures.has(request)) takeTimes(data, record, request.data, request.type);
    }
    forgetRemoved(data, records, outcome);
    // This takes `changed` and not `sources`, because sources written as part of the page have
    // origins to remember too.
    rememberSources(data, changed, outcome);
    // The later status goes into the sync log only. The state returned to the page lists the
    // update records of the outcome alone.
    const updateRecords = [...outcome.updateRecords, ...laterStatus(data, header.data, outcome.insertRecords)];
    // what can't be logged now will be logged later, since the writes have left notes
    await withFallback(writeSyncRecords({ ...outcome, updateRecords }), () => {});
    // A file that can't be deleted is logged and no more, since the records themselves are already
    // stored.
    for (const { Id } of outcome.deleteRecords) {
      await deleteFilesOfUnsaved(Id).catch((reason) => logger().error(reason));
    }
    const state = stateOf(requests[0]!, metadata.response.dpxProcessType, outcome);
    const hidden = records.hidden.map(({ request }) => [request, translateWords(HIDDEN)] as const);
    // Hidden records were never handed to writeTogether as failures, so they are added here to be
    // named in the same error text.
    const failures = new Map([...outcome.failures, ...hidden]);
    if (failures.size > 0) return { ...state, error: failureText(records, failures) };
    this.#finish(save);
    return state;
  }

  /** Applies one configured source update to a record in memory. */
  executeOneSourceObjectUpdate(...source: Parameters<typeof changeSource>): void {
    changeSource(...source);
  }

  /** Returns the web services that are configured to be called with a save. For those "before insert", it is too late by now. */
  getWebServiceActions(events?: readonly EventRecord[] | null): WebServiceInfo["actions"] {
    // Missing events count as none, and an event without a type is dropped. The result may be
    // empty, in which case no web service statements are written.
    return (events ?? []).flatMap((event) => {
      const [callType, eventType] = [packageField(event, "Event_Call_Type__c"), packageField(event, "Event_Type__c")];
      if (callType !== "WEBSERVICE" || !eventType || eventType === "Before Save/Insert") return [];
      return {
        callType,
        eventType,
        methodName: packageField(event, "Target_Call__c")!,
      } as WebServiceInfo["actions"][number];
    });
  }

  /**
   * Answers a thrown error in the same shape as a normal save, with empty sync lists. The data are
   * the header's raw values without its lines, so the page keeps what was entered.
   */
  protected override recover(reason: unknown, { data }: Save): SaveState {
    const error = reason instanceof Error ? reason.message : String(reason);
    const { details: _, ...header } = data.getRawValues();
    return { error, data: header, syncInsertRecords: [], syncUpdateRecords: [], syncDeleteRecords: [] };
  }

  /**
   * Runs only after a save without failures. The two flags are independent: a quiet save can still
   * start a sync, and a save that skips the sync can still show its message.
   */
  #finish({ skipAggressiveSync, isQuiet }: Save): void {
    try {
      if (!isQuiet) Module.instance.checkResponseStatus();
    } catch (error) {
      logger().error(error); // the records are stored, even if the message can't be shown
    }
    // the page gets its answer first
    if (!skipAggressiveSync) KLOR.doLater(() => getConsole()?.getSyncImpl?.()?.performAggressiveSync());
  }
}

/** Other modules give no more of a page's layout than its events. The fields between lines and header are then read anew. */
async function wholeLayout({ metadata, additionalInfo }: Save): Promise<PageLayoutDocument> {
  const { page, response } = metadata as {
    page: Partial<PageDescription>;
    response: Partial<PageLayoutDocument["response"]>;
  };
  // The default is evaluated only if `stringMap` is undefined, so a layout that already has one
  // costs no extra read.
  const { stringMap = (await getProcessComponents(additionalInfo)).stringMap } = response;
  // A new object is built, so the caller's metadata stays as it was.
  return {
    ...metadata,
    page: { ...metadata.page, details: page.details ?? [] },
    response: { ...metadata.response, stringMap },
  };
}

/** Returns the changes that the process makes to the records that the page's own were created from. */
async function changedSources(
  save: Save,
  requests: readonly WriteRequest[],
  update: typeof changeSource,
): Promise<ChangedSource[]> {
  // A checklist changes its sources only if the save asks for it, while the two "SOURCE TO TARGET"
  // types do so without being asked. Any other type ends here with no changes.
  const { dpxProcessType: type } = save.metadata.response;
  const isChecklist = type === "CHECKLIST" && save.doSourceObjectUpdate;
  if (!isChecklist && !["SOURCE TO TARGET ALL", "SOURCE TO TARGET CHILD"].includes(type)) return [];
  const [process] = await getProcess({ processId: save.additionalInfo.processId });
  if (!process) return []; // the office has removed the process while its page was open
  const header = save.data.getRawValues();
  const earlier = pageOrigins(save.data);
  const { latest } = earlier;
  // The id in the record itself wins. If it has none, the origin remembered from an earlier save
  // is used.
  const sourceOf = (record: TransactionRecord) => sourceIdOf(record) ?? originIn(latest, record)?.sourceId;
  // Only a checklist falls back to the source record of the save. Any other header without an id
  // of its own changes no source.
  const sourceId = sourceOf(header) ?? (isChecklist ? save.sourceRecordId : undefined);
  // new lines get their header's id only when they are written
  const lines = save.metadata.response.stringMap.flatMap(({ key: alias, value: parentColumn }) =>
    (header.details?.[alias]?.lines ?? []).map((line) => ({ alias, record: { ...line, [parentColumn]: header.Id } })),
  );
  const deleted = save.data.getDeletedRecords().map(({ id }) => currentIdOf(id));
  // Origins marked as removed by an earlier save are passed on again. A source that the page
  // writes itself is compared with the state when the page was read, so what the line had given
  // must be taken back anew.
  const removed = latest.filter(({ Id, isRemoved }) => isRemoved || deleted.includes(currentIdOf(Id)));
  // A removed line must appear once only, so it is left out of the first list and added by the
  // second with nothing but its id and source.
  const descendants = [
    ...lines
      .filter(({ record }) => !originIn(removed, record))
      .map((line) => ({ ...line, sourceId: sourceOf(line.record) })),
    ...removed.map(({ Id, sourceId }) => ({ record: { Id }, sourceId, isRemoved: true })),
  ];
  const all = [{ record: header, sourceId, isHeader: true }, ...descendants];
  return changeSources(process.process_id, all, requests, { earlier, update });
}

function logFailures({ failures }: BundleOutcome, sources: readonly ChangedSource[]): void {
  for (const [request, reason] of failures) {
    if (reason === null) continue; // the log already names the record that this one had to wait for
    // A request to delete has an `Id` but no `data`, so it must be told apart before the other
    // branches read `request.data`.
    if (!("data" in request)) logger().error(`Failed to delete record ${request.Id}: ${reason}`);
    else if (!sources.some((source) => source.request === request)) logger().error(`writeItem2 FAILED: ${reason}`);
    else logger().error(`Failed to write sourceObjectUpdate record ${request.data.Id}: ${reason}`);
  }
}

/** Code snippets may have turned the id into a pair of key and value. */
function sourceIdOf({ sourceRecordId, sourceRecordID }: TransactionRecord): string | undefined {
  // Either spelling is accepted, and a pair such as { key: "a1" } gives "a1". An empty id becomes
  // undefined, because sourceOf looks further only on a missing value and "" would stop it.
  const id = storedPart(sourceRecordId || sourceRecordID) as string | { key?: string } | undefined;
  return (typeof id === "object" ? id.key : id) || undefined;
}

/**
 * Sources that failed are left out, so values that never reached the database aren't noted as
 * given.
 */
function rememberSources(data: DPXDeliveryData, sources: readonly ChangedSource[], { failures }: BundleOutcome): void {
  const written = sources.filter(({ request }) => !failures.has(request));
  noteSources(
    data,
    written.map(({ request }) => request.data),
    written.flatMap(({ origins }) => origins),
  );
}

/** Forgets the lines that have been deleted, so that the next save doesn't delete them again. */
function forgetRemoved(data: DPXDeliveryData, { removed }: RecordsToSave, { failures }: BundleOutcome): void {
  // If lines A, B and C were deleted and B failed, A and C go and B stays in the list, to be
  // deleted by the next save.
  const gone = removed.filter(({ request }) => !failures.has(request)).map(({ entry }) => entry);
  const left = data.getDeletedRecords().filter((entry) => !gone.includes(entry));
  // The list is changed in place, because the page data hands out the list itself. The infinite
  // count clears it to its end before the remaining entries are put back.
  data.getDeletedRecords().splice(0, Number.POSITIVE_INFINITY, ...left);
}

function stateOf({ data, type }: WriteRequest, processType: string, outcome: BundleOutcome): SaveState {
  // The lines are left out, and each value is reduced to its stored part, so the page gets plain
  // header fields.
  const values = Object.entries(data).filter(([name]) => name !== "details");
  const { insertRecords, updateRecords, deleteRecords } = outcome;
  return {
    data: Object.fromEntries(values.map(([name, value]) => [name, storedPart(value)])),
    processType,
    objectName: type,
    syncInsertRecords: insertRecords,
    syncUpdateRecords: updateRecords,
    syncDeleteRecords: deleteRecords,
  };
}

// Registers the class under its package name, by which it can be found at run time.
KLOR.Package("com.tarvonel.client.offline.sal.model.dpxdelivery.operations").Class(
  "SaveTargetRecord",
  SaveTargetRecord,
);
