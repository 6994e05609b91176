import type { Responds } from "#lib/api";
import { Event } from "#lib/api";
import { escapeMarkup, isOutcome, KLOR } from "#lib/utils";
import type { Verdicts } from "#modules/com.tarvonel.client.dpxbizrules/src/impl/rules";
import { CommandWithResponder, responderOf, type Waiting } from "#modules/com.tarvonel.client.mvc/src/api";
import type { SaveQuestion, SaveState } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import type { Draft } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/draft";
import { noteComputedFields } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/computed-fields";
import { officeMistake } from "#toolkit/core/office-mistakes";
import type { DeliveryEngineImpl } from "../engine/delivery-engine.ts";
import { runEvents } from "../engine/events.ts";
import type { Resolution, Resolved, ResolverCallback } from "../engine/fields/binding.ts";
import { textsHiddenSince } from "../engine/hidden-since.ts";

/** A page's request to save. */
export interface PageSave extends SaveQuestion {
  deliveryEngine: DeliveryEngineImpl;
  /** Missing if the engine has the page's draft. */
  draft?: Pick<Draft<object>, "forgetting" | "forget">;
  additionalInfo: {
    processId?: string;
    eventType?: "save" | "quick save" | "submit" | "validated save" | "saveNoValidation" | "checklist quick save";
    /** Writes the editors' values into the records without checking them. */
    toModelOnly?: boolean;
    /** Warnings about fields stop the save as errors do. */
    returnWarningsWithErrors?: boolean;
    /** The server's id of a checklist's process. */
    sfProcessId?: string;
    /** The section of a checklist that is open. */
    activeSectionIndex?: number;
  };
  /** The technician has read the warnings about fields or from rules, and wants to save anyway. */
  fieldValidatioConfirmed?: boolean;
  confirmed?: boolean;
  /** The same for warnings about failed formulas. `confirmed` covers these, too. */
  formulasConfirmed?: boolean;
}

/** Each engine's latest unfinished save. */
const underWay = new WeakMap<DeliveryEngineImpl, Promise<void>>();

/**
 * Does everything between the tap on Save and the records on the disk. If something stops the save, an event on the engine's
 * bus says so, and the request stays unanswered. The screen then shows the problem, and fires the same request again if the
 * technician confirms. Commands of other modules hear of the answer through `result`.
 */
export class SaveTargetRecord extends CommandWithResponder<"DPXDELIVERY.SAVE_TARGETRECORD"> {
  readonly #logger = KLOR.getLoggingService().getLogger("DPXDELIVERY-COMMAND-SAVE_TARGETRECORD");

  /** A page's saves run one after another. If two ran at once, the second wouldn't know which values are already stored. */
  override async executeAsync(save: PageSave, waiting?: Waiting<SaveState>): Promise<void> {
    void super.executeAsync(save, waiting);
    const { deliveryEngine } = save;
    const begin = () => this.#save(save, responderOf(waiting));
    const saving = underWay.get(deliveryEngine)?.then(begin, begin) ?? begin();
    underWay.set(deliveryEngine, saving);
    try {
      await saving;
    } finally {
      if (underWay.get(deliveryEngine) === saving) underWay.delete(deliveryEngine);
    }
  }

  async #save(save: PageSave, responder: Responds<SaveState>): Promise<void> {
    // the page may have reloaded its records while the technician was thinking about a warning
    const { deliveryEngine } = save;
    const page = deliveryEngine.getPageMetaData();
    const data = page?.getDataModel().getData();
    if (!page || !data) return void responder.fault(new Error("The record is not there yet"));
    save.data = data;
    if (!this.takeInput(save, responder)) return;
    if (!(await this.#resolveLookups(save))) return;
    await deliveryEngine.catchUp();
    await page.rules.noteNames(data);
    if (!this.#computeFields(save, responder) || !(await this.#checkRules(save, responder))) return;
    const lost = await textsHiddenSince(page);
    this.complete(save);
    const before = data.getRawValues();
    await this.#runEvent("Before Save", save);
    // the customer may sign the sum before the next sync
    await page.rules.computeAgain(before);
    const { draft = deliveryEngine.draft } = save;
    save.draft = draft;
    this.#notePhase("Save");
    const state = await this.operate("DPXDELIVERY.SAVE_TARGETRECORD", save);
    if (!state.error || state.syncInsertRecords.length > 0) deliveryEngine.noteStored();
    if (!state.error) {
      draft.forget(); // before anything else: what is saved must not come back as unsaved input
      page.rules.noteSaved(data);
      deliveryEngine.tellOfLostTexts(lost);
      // only this page knows which lines were copied, so a sync couldn't run the formulas again later
      const isCopying = save.metadata.response.dpxProcessType.startsWith("SOURCE TO TARGET");
      const { values, lines } = (!isCopying && page.rules.computed) || {};
      // no need to wait: only the next sync reads it
      const computed = { recordId: state.data.Id, processId: save.additionalInfo.processId, values, lines };
      void noteComputedFields(computed, state.syncUpdateRecords);
      await this.#runEvent("After Save", save);
    }
    this.result(state);
  }

  /** Writes the editors' values into the records if they are valid. Returns whether the save can go on. */
  protected takeInput(save: PageSave, responder: Responds<SaveState>): boolean {
    const { returnWarningsWithErrors, toModelOnly } = save.additionalInfo;
    const { canContinue, errors, warnings, validations } = save.deliveryEngine.saveToModel(true);
    const isWarned = warnings.length > 0 && !save.fieldValidatioConfirmed;
    if (!canContinue || (returnWarningsWithErrors && isWarned)) {
      this.#stop("DPXDELIVERY.VALIDATION_ERROR", save, responder, { errors, warnings }, { message: errors, warnings });
      return false;
    }
    const texts = validations.filter(({ additionalInfo }) => additionalInfo?.isWarning).map(({ message }) => message);
    if (returnWarningsWithErrors || toModelOnly || texts.length === 0) return true;
    const message = texts.map((text) => `<div>${escapeMarkup(text ?? "")}</div>`).join("");
    this.#stop("DPXDELIVERY.SAVE_TARGETRECORD_WARNING", save, responder, { errors, warnings }, {}, { message });
    return false;
  }

  /** Last changes to the records before they are written. */
  protected complete(_save: PageSave): void {}

  /**
   * Finds the records for lookup fields in which text was typed but no record chosen. Lookups that depend on another field wait
   * for it, and lines come last.
   */
  async #resolveLookups({ deliveryEngine }: PageSave): Promise<boolean> {
    if (KLOR.getClient().getApplicationParameter("klor-dpx-disable-lookup-autoresolve")) return true;
    const open = deliveryEngine.resolveModel().filter(({ isResolved }) => !isResolved);
    if (open.length === 0) return true;
    const resolved = [];
    for (const stage of [0, 1, 2]) {
      const now = open.filter((lookup) => stageOf(lookup) === stage);
      resolved.push(...(await Promise.all(now.map(resolve))).flat());
    }
    const message = resolved.flatMap(({ countIsZero, errorDetails }) =>
      countIsZero ? [errorDetails ?? []].flat() : [],
    );
    const canContinue = resolved.every(({ canContinueAfterResolve }) => canContinueAfterResolve !== false);
    if (message.length === 0 && canContinue) {
      deliveryEngine.saveToModel(false);
      return true;
    }
    const data = { request: { deliveryEngine, message }, responder: {} };
    deliveryEngine.getEventBus().triggerEvent(new Event("DPXDELIVERY.NOTIFY_APP_ERROR", this, data));
    return false;
  }

  #computeFields(save: PageSave, responder: Responds<SaveState>): boolean {
    const { deliveryEngine, confirmed, formulasConfirmed } = save;
    if (!deliveryEngine.isFieldUpdatesEnabled()) return true;
    const page = deliveryEngine.getPageMetaData()!;
    const isConfirmed = confirmed || formulasConfirmed;
    const verdicts = page.rules.compute(isConfirmed ? "confirmed save" : "save");
    if (stops(verdicts, isConfirmed)) {
      const more = { eventType: "onsave" };
      this.#stop("DPXDELIVERY.FIELD_UPDATE_VALIDATION_ERROR", save, responder, verdicts, {}, more);
      return false;
    }
    page.getDataModel().executeBinding(true);
    return true;
  }

  async #checkRules(save: PageSave, responder: Responds<SaveState>): Promise<boolean> {
    const verdicts = await save.deliveryEngine.getPageMetaData()!.rules.checkBusinessRules();
    if (!stops(verdicts, save.confirmed)) return true;
    this.#stop("DPXDELIVERY.ADV_VALIDATION_ERROR", save, responder, verdicts);
    return false;
  }

  #stop(
    type: string,
    save: PageSave,
    responder: Responds<SaveState>,
    result: object,
    data: object = {},
    more: object = {},
  ): void {
    const original = { request: save, responder, context: this };
    const request = { original, deliveryEngine: save.deliveryEngine, result, ...more };
    const bus = save.deliveryEngine.getEventBus();
    bus.triggerEvent(new Event(type, this, { ...data, request, responder: {} }));
  }

  async #runEvent(type: "Before Save" | "After Save", { deliveryEngine }: PageSave): Promise<void> {
    if (KLOR.getClient().getApplicationParameter("klor-dpx-disable-events")) return;
    const page = deliveryEngine.getPageMetaData();
    const event = page?.getHeaderMetaModel().getPageEventInfoFor(type);
    if (!page || !event) return;
    this.#notePhase(type);
    try {
      await runEvents(page, [event], { bypassSave: true });
    } catch (reason) {
      // an error in an office's own event doesn't stop the save, which may lack something then
      deliveryEngine.showMessage({ type: "ERROR", text: officeMistake("step", type, reason) });
    }
  }

  #notePhase(phase: "Before Save" | "Save" | "After Save"): void {
    this.#logger.info(`Performing => ${phase}`);
  }
}

function stops({ errors, warnings }: Verdicts, isConfirmed = false): boolean {
  return errors.length > 0 || (warnings.length > 0 && !isConfirmed);
}

function resolve({ resolver, context }: Resolution): Promise<Resolved[]> {
  return new Promise((done, fail) => {
    const results: Resolved[] = [];
    const callback: ResolverCallback = (result, isDone) => {
      if (result) results.push(result);
      if (isDone) done(results);
    };
    if (!resolver) return done(results);
    const answer = resolver.call(context as never, callback);
    if (isOutcome(answer)) answer.then((returned) => returned && done(returned), fail);
  });
}

function stageOf({ isDetailsSection, context }: Resolution): number {
  if (isDetailsSection) return 2;
  return context?.compositionMetamodel?.lookupContext ? 1 : 0;
}

KLOR.Package("com.tarvonel.client.dpxdelivery.commands").Class("SaveTargetRecord", SaveTargetRecord);
