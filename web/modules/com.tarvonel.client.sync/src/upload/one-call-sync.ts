import { ExtensionRunner } from "#lib/api";
import { KLOR, withFallback } from "#lib/utils";
import { pauses } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/patience";
import { standingOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/conflicts";
import { sendInEverSmallerParts } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/ever-smaller-parts";
import type { ServerRequest, StepParameters, ValueMapEntry } from "../api.ts";
import { linesOf } from "../download/belonging-records.ts";
import type { SyncGetUpdateDownloadCriteria } from "../download/get-criteria-changes.ts";
import { namedIn } from "../download/get-events.ts";
import { fetchMovedLines, fetchOthersLines } from "../download/untold-lines.ts";
import { askMember, takeCallbacks } from "../sync-step/callbacks.ts";
import { readConflicts } from "../sync-step/change-log.ts";
import type { ObjectRequest } from "../sync-step/record-downloads.ts";
import { askServer, tryServer } from "../sync-step/server-requests.ts";
import { serviceDataToObject } from "../sync-step/service-data.ts";
import type { SyncEventCollection } from "../sync-step/sync-event-collection.ts";
import { readTimeOfLastAnswer } from "../sync-step/sync-times.ts";
import type { SyncStep } from "../sync-step.ts";
import { type Page, pageOf, startOfNext } from "./answer-pages.ts";
import { refreshWaitingHeaders } from "./completed-orders.ts";
import { requestWith, type Upload, uploadsIn, withOnly } from "./parts-of-upload.ts";
import { sendForOthers } from "./requests-of-others.ts";
import { UPLOAD_PARTS, type UploadBody } from "./run-state.ts";
import { goesAgain, type Turn, whenSent } from "./turns.ts";
import { type Responder, UploadStep } from "./upload-step.ts";
import type { ActionKind } from "./web-service-actions.ts";

const DELETIONS = { GET_DELETE: "SyncGetDeleteEvents" };

/**
 * The parts of an answer with the steps that handle them, in the order in which they have to be handled. Parts in the same
 * line are handled side by side. The keys are the server's own, including their spelling.
 */
const RESPONDERS: Record<string, string>[] = [
  DELETIONS,
  { GET_DELETE_DC_OPTIMZED: "SyncGetDeleteDownloadCriteria" },
  { PUT_DELETE: "SyncPutDelete", PUT_INSERT: "SyncPutInsert" },
  { PUT_UPDATE: "SyncPutUpdate" },
  { GET_UPDATE: "SyncGetUpdateEvents", GET_UPDATE_DC_OPTIMZED: "SyncGetUpdateDownloadCriteria" },
];

const AROUND_INSERTS: ActionKind[] = ["AfterInsert", "BeforeUpdate"];

/** An entry that asks the server to leave the updates for the next page. */
const BREAK = { key: "After_Insert_Web_Service", value: "true" };

/** How long the server may go on with what a web service has set off. */
const SERVER_WORK = 2000;

/** The server objects to whole records that others have changed in the second of its last answer, or later. */
const A_SECOND = 1000;

/**
 * Sends everything that the upload steps have prepared in one request, and passes the answer to the steps that it concerns.
 * The server also tells what others have changed; a long answer comes in pages.
 */
export class OneCallSync extends UploadStep {
  /** The step that has prepared each part. */
  readonly #preparedBy: Record<string, Responder> = {};
  readonly #running = new Set<Pick<SyncStep, "stop">>();
  #objectNames: string[] = [];
  /** Web services have to be called between inserts and updates. */
  #isBroken = false;

  protected override async perform(): Promise<void> {
    const request = await this.#prepareRequest();
    const uploads = uploadsIn(request);
    this.__goOn(idsOf(uploads), whenSent);
    await this.#exchange(request);
    if (this._getState("FAILED")) return; // everything waits for the next sync
    const isLastPass = !(await this.#finish(uploads));
    if (!isLastPass || this.__stopped) return;
    await sendForOthers(this, this.#running).catch((error: unknown) => this.__failInTheEnd(error));
  }

  override stop(): void {
    super.stop();
    for (const step of this.#running) step.stop();
  }

  async #prepareRequest(): Promise<UploadBody> {
    return askMember(this, this.getRequest, await readTimeOfLastAnswer(this));
  }

  /** Returns whether another pass follows. */
  async #finish(uploads: readonly Upload[]): Promise<boolean> {
    this._setState("PREPARED_UPLOADS", undefined);
    // all kinds: a call after an insert may have failed in an earlier sync, and an update may have gone without the call before
    // it
    const served = await this.__callWebServices(["AfterInsert", "AfterUpdate", "BeforeUpdate"]);
    const turns = this._getState("TURNS") ?? {};
    const isRepeating = uploads.some(({ id, isWhole }) => isWhole && goesAgain(turns[id]));
    if (served.length > 0 || isRepeating) {
      await pauses.letPass(served.length > 0 ? SERVER_WORK : A_SECOND);
      if (!this.__stopped) await this.#fetchAnew(served);
    }
    if (!this.__stopped) await fetchMovedLines(this); // before sums are recomputed
    if (!this.__stopped) await fetchOthersLines(this).catch(() => undefined);
    if (this.__stopped) return false; // by now another run may be in progress
    const hadNewSums = this._getState("HAS_COMPUTED_ANEW");
    const extensions = ExtensionRunner.run(this.getSyncManager(), "com.tarvonel.client.onRecordsMerged");
    await withFallback(extensions, () => undefined);
    const hasNewSums = !hadNewSums && this._getState("HAS_COMPUTED_ANEW");
    // if nothing has gone up, nothing that waits for it can go either
    const goesOn = hasNewSums || (uploads.length > 0 && this._getState("RECURSIVE_DATA_SYNC")) || false;
    if (goesOn) await new Promise<void>((done) => this.getSyncManager().triggerRecursiveDataSync(done));
    this._setState("RECURSIVE_DATA_SYNC", false);
    return goesOn;
  }

  /** Fetches records and their lines once more: web services may have changed them since they came back. */
  async #fetchAnew(ids: readonly string[]): Promise<void> {
    await this.__fetchLater([...ids, ...(await linesOf(this, ids))]);
    // only the server knows which lines they have deleted, and which of the new ones the device should have
    await this.#exchange(await this.#prepareRequest());
  }

  async #exchange(request: UploadBody): Promise<void> {
    const all = uploadsIn(request);
    const send = (part: readonly Upload[]) =>
      this.#fetchPages(part.length < all.length ? withOnly(request, part) : request);
    await sendInEverSmallerParts(all, send, async ({ part, id }, reason) => {
      await send([]); // perhaps the org fails over something else in the request, too
      if (this._getState("FAILED")) return;
      const refusal = { key: "ERROR", valueMap: [{ key: reason, values: [id] }] };
      await this.#handleGroup({ [part]: part }, { [part]: { valueMap: [refusal] } }, [{ part, id }]);
    });
  }

  /** If the org's own code has failed on the upload, returns the reason. The org has then taken nothing. */
  async #fetchPages(given: UploadBody): Promise<string | undefined> {
    const all = uploadsIn(given);
    let request = given;
    let uploads = all;
    let further: ValueMapEntry[] | undefined;
    for (;;) {
      if (this._getState("FAILED")) return; // a web service has refused
      const data = { ...request, valueMap: [...request.valueMap, ...(further ?? [{ key: "LAST_INDEX", value: "0" }])] };
      const asked = { methodName: "DataSyncRequest", data };
      const changed = idsOf(uploads.filter(({ part }) => part === "PUT_UPDATE"));
      // done right before sending: if there is no answer, the changes have most likely arrived
      await this.__markAsSent(changed, true);
      const { answer: reply, refusal } =
        uploads.length > 0 ? await tryServer(this, asked) : { answer: await askServer(this, asked) };
      if (refusal) {
        // repeated changes may have arrived with an earlier request
        const turns = this._getState("TURNS") ?? {};
        const unsent = changed.filter((id) => turns[id] !== "repeated");
        await this.__markAsSent(unsent, false);
        return further ? void (await this.#exchange(withOnly(request, uploads))) : refusal;
      }
      if (!reply) return;
      const page = pageOf(reply);
      for (const group of RESPONDERS) {
        // if a new id couldn't be stored, the record must not be downloaded under it, or the device would have it twice
        if (this._getState("FAILED")) return;
        if ("GET_UPDATE" in group && uploads.length > 0) await refreshWaitingHeaders(this);
        await this.#handleGroup(group, page, all);
        // others may have deleted a new record before its id has arrived here
        if (page["PUT_INSERT"] && "PUT_INSERT" in group) await this.#handleGroup(DELETIONS, page);
      }
      if (this.#isBroken && page["PUT_INSERT"]) {
        await this.__callWebServices(AROUND_INSERTS);
        request = await this.#withoutRefused(request);
      }
      this.#updateLastSyncTime(page);
      further = startOfNext(page);
      if (!further) return;
      const unfinished = page["CALL_BACK"]!.valueMap ?? [];
      uploads = uploadsIn(request).filter(({ part }) => unfinished.some(({ value }) => value === part));
    }
  }

  /**
   * Leaves out records that a web service has refused, which wait for the technician's decision, and changes that the
   * technician has given up since the request was prepared.
   */
  async #withoutRefused(request: UploadBody): Promise<UploadBody> {
    const conflicts = await readConflicts(this);
    const isRefused = ({ part, id }: Upload) => {
      const conflict = conflicts[id];
      const standing = conflict && standingOf(conflict);
      const isUndecided = standing === "asked" || standing === "refused";
      return standing === "given up" || (isUndecided && part === "PUT_UPDATE" && conflict!.operation === "update");
    };
    return withOnly(
      request,
      uploadsIn(request).filter((upload) => !isRefused(upload)),
    );
  }

  /**
   * If the answer got lost, the request is sent again, but no longer insists on the technician's values: the technician has
   * insisted on them against a certain version, and others may have changed the record since.
   */
  override __onUnheard(request: ServerRequest): void {
    request.data = withoutInsisting(request.data);
    const isSent = (turn?: Turn) => turn === "sent" || turn === "sent again";
    this.__goOn(Object.keys(this._getState("TURNS") ?? {}), (turn) => (isSent(turn) ? "repeated" : turn!));
  }

  /** Builds the request. If web services have to be called between inserts and updates, asks for a break there. */
  async getRequest(time?: string): Promise<UploadBody> {
    const uploads = this._getState("PREPARED_UPLOADS") ?? {};
    const { PUT_INSERT: inserts, PUT_UPDATE: updates } = uploads;
    this.#isBroken = Boolean(inserts) && (await askMember(this, this.isSyncBreakRequired));
    if (!inserts && updates) await this.__callWebServices(["BeforeUpdate"]);

    const parts = UPLOAD_PARTS.flatMap((name) => {
      const prepared = uploads[name];
      if (!prepared) return [];
      this.#preparedBy[name] = prepared.syncEvent;
      const entries = this.#isBroken && prepared === inserts ? [...prepared.valueMap, BREAK] : prepared.valueMap;
      return [[name, entries] as const];
    });
    return this.#withoutRefused(requestWith(parts, { time, clientId: this._getClientId() }));
  }

  /** Whether web services wait to be called between inserts and updates. */
  async isSyncBreakRequired(): Promise<boolean> {
    return (await this._getWebserviceActions(AROUND_INSERTS)).length > 0;
  }

  async #handleGroup(group: Record<string, string>, page: Page, uploads: readonly Upload[] = []): Promise<void> {
    const runner = this.__parent as SyncEventCollection;
    const handled = Object.entries(group).map(async ([key, name]) => {
      const content = page[key];
      if (!content) return;
      const step = this.#preparedBy[key] ?? this.#createStep(name);
      runner.__onEventStarted(step);
      this.#running.add(step);
      try {
        step.__sentIds = idsOf(uploads.filter(({ part }) => part === key));
        await step.__workAgain(async () => step.responseHandler(this.#contentFor(key, content, step)));
      } finally {
        this.#running.delete(step);
        this.__logger.info(`Event completion: ${step.getName()}`);
        runner.__onEventCompleted(step);
      }
    });
    await Promise.all(handled);
  }

  #createStep(name: string): Responder {
    const runner = this.__parent as SyncEventCollection;
    const parameters: StepParameters = {
      requestId: this.__requestId,
      onRequestCompleted: runner.__onEventRequestCompleted,
      onConnectionWarning: runner.__onEventConnectionWarning,
      onConnectionLoss: runner.__onConnectionLoss,
    };
    return KLOR.create<Responder>(`com.tarvonel.client.sync.api.${name}`, parameters, name, runner);
  }

  #contentFor(key: string, content: ValueMapEntry, step: Responder): unknown {
    if (key === "GET_DELETE_DC_OPTIMZED") return deletedRecords(content);
    if (key === "GET_DELETE" || key === "GET_UPDATE") return serviceDataToObject(content);
    if (key !== "GET_UPDATE_DC_OPTIMZED") return content;
    const changes = serviceDataToObject(content);
    const names = changes["DOWNLOAD_CRITERIA_OBJECTS"];
    if (Array.isArray(names)) this.#objectNames = names;
    return (step as SyncGetUpdateDownloadCriteria)._objectsToObjectReqs(changes, this.#objectNames);
  }

  /** If a later page has no time, that of the earlier one stays. */
  #updateLastSyncTime(page: Page): void {
    const ownTime = page["GET_UPDATE"]?.valueMap?.find(({ key }) => key === "GET_UPDATE_LST")?.value;
    const time = (ownTime ?? page["LAST_SYNC"]?.value) as string | undefined;
    if (!time) return;
    for (const kind of ["", "_UPDATE", "_INSERT", "_DELETE"] as const) this._setState(`LAST_SYNC_TIME${kind}`, time);
  }
}

function idsOf(uploads: readonly Upload[]): string[] {
  return uploads.map(({ id }) => id);
}

function withoutInsisting(data: ServerRequest["data"]): ServerRequest["data"] {
  const asUpdate = (name: string, value: unknown) => (name === "key" && value === "CLIENT_OVERRIDE" ? "UPDATE" : value);
  return JSON.parse(JSON.stringify(data), asUpdate);
}

/** The ids are listed by themselves, or are those of whole records. */
function deletedRecords({ valueMap }: ValueMapEntry): ObjectRequest[] {
  return (valueMap ?? []).map(({ key, value, values, valueMap: lists }) => {
    const records = lists?.find((list) => list.key === "Fields")?.value;
    return { value: String(value ?? key), values: values?.length ? values : namedIn(records) };
  });
}

takeCallbacks(OneCallSync, ["getRequest", "isSyncBreakRequired"]);

KLOR.Package("com.tarvonel.client.sync.api").Class("OneCallSync", OneCallSync);
