import { ExtensionRunner } from "#lib/api";
import { DatetimeUtil } from "#lib/datetimeutils";
import { createGuard, escapeMarkup, KLOR, withFallback } from "#lib/utils";
import { View } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { confirmCancel } from "#modules/com.tarvonel.client.dpxconsole/src/screens/discard-question";
import { complaintAbout, markAsWrong } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/fields/wrong-fields";
import type { DeliveryEngineImpl } from "#modules/com.tarvonel.client.dpxeventdelivery/src/engine";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import type { NewEventAnswer } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxeventdeliveryoperations";
import { isPlanningClosed } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxeventdeliveryoperations/event-times";
import { Module } from "#modules/com.tarvonel.client.offline.sal.model/src/impl/activator";
import { noteRecent } from "#modules/com.tarvonel.client.offline.sal.model/src/recentsoperations/note-recent";
import { Draft } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/draft";
import { currentIdOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import { translatePage, translatePageWords } from "#toolkit/core/texts";
import type { KLORDateTimeField } from "#toolkit/shared/form";
import { define, type Field, type Item } from "#toolkit/toolkit";
import { type EventTimes, findErrors, findWarnings, mayBeStored, presentMinute } from "./event-checks.ts";
import { type EventObject, findEventObject } from "./event-object.ts";
import { moveEndWith } from "./moving-end.ts";
import { EventInfoSection, EventTimeSection } from "./sections.ts";

/** Includes half-typed times: otherwise the proposed ones would come back. */
type HalfTyped = Pick<KLORDateTimeField, "getValueHandler" | "setValueHandler">;

/** The screen on which a technician plans an event, either a separate one or one for the record that they come from. */
export class CreateEventView extends View {
  readonly #logger = KLOR.getLoggingService().getLogger("dpxeventdelivery.ui.eventview");
  #isBuilt = false;
  readonly #alone = createGuard();
  /** What the technician has entered, by the ids of the fields. */
  readonly #draft = new Draft<Record<string, unknown>>(() => `EVENT.${currentIdOf(this.#recordId) || "new"}`);
  #object!: EventObject;
  #begunAt = "";
  #times!: EventTimeSection;
  #texts!: EventInfoSection;

  override get deliveryEngine(): DeliveryEngineImpl {
    return this.getDeliveryEngine() as DeliveryEngineImpl;
  }

  /** The record that the event is for; empty if the event is planned from the calendar. */
  get #recordId(): string {
    return String(this.getOption("KLOR_recordId") ?? "");
  }

  /**
   * Builds the screen only once. The engine calls this again after each sync, but typed values must stay, and a screen that is
   * saving must stay covered.
   */
  override __ready(): unknown {
    if (this.#isBuilt) return undefined;
    this.#isBuilt = true;
    return super.__ready();
  }

  override async ready(): Promise<void> {
    this.#showHeader();
    const object = await findEventObject(this.__application).catch((reason) => this.#logger.error(reason));
    const draft = await withFallback(this.#draft.read(), () => null);
    const isClosed = object && (await isPlanningClosed(object.name));
    if (this.isDestroyed) return;
    if (isClosed) void this.#leave(translatePageWords("Only the office can plan events."));
    else if (object) this.#build(object, draft ?? {});
    else void this.#leave(translatePageWords("Failed Object Describe. Please check Tarvonel configurations."));
  }

  #showHeader(): void {
    this.setViewInfo({
      windowTitle: translatePageWords("New Event"),
      subTitle: escapeMarkup(String(this.getOption("KLOR_recordName") ?? "")),
      leftHeader: this.getLeftButton(),
      rightHeader: this.getRightButton(),
      backText: null,
      hideBackButton: true,
      disableNavMenu: true,
      hideContextMenu: true,
    });
  }

  getLeftButton(): Item {
    const text = translatePage("TAG0034", "Cancel");
    return { xtype: "klor.button", itemId: "cancelButton", text, handler: () => void this.cancel() };
  }

  getRightButton(): Item {
    const text = translatePage("TAG0078", "Save");
    const handler = () => void this.save();
    return { xtype: "klor.button", itemId: "saveButton", cls: "x-main-button", text, handler };
  }

  #build(object: EventObject, draft: Record<string, unknown>): void {
    this.#object = object;
    const { subjectLength, descriptionLength, takesDescription } = object;
    this.#begunAt = presentMinute();
    this.#times = EventTimeSection.create({ times: this.#proposeTimes() });
    this.#texts = EventInfoSection.create({ subjectLength, descriptionLength, takesDescription });
    this.add({ xtype: "klor.navcontainer", flex: 1, items: [this.#times, this.#texts] });
    moveEndWith(this.down<Field>("#startDateTime")!, this.down<Field>("#endDateTime")!);
    this.#keepDraft(draft); // after `moveEndWith`, so that an end chosen by the technician isn't taken for the proposed one
  }

  /** Keeps the input: before the event is stored, the device may be switched off, or a sync may close the screen. */
  #keepDraft(draft: Record<string, unknown>): void {
    const ids = ["startDateTime", "endDateTime", "subject", "description"];
    const fields = ids.map((id) => this.down<Field & Partial<HalfTyped>>(`#${id}`)!);
    const entryOf = (field: Field & Partial<HalfTyped>) => (field.getValueHandler ?? field.getValue).call(field);
    const changes = () => fields.filter((field) => field.isDirty()).map((field) => [field.getItemId(), entryOf(field)]);
    const write = () => this.#draft.write(() => (this.isDestroyed ? undefined : Object.fromEntries(changes())));
    for (const field of fields) {
      const entered = draft[field.getItemId()!];
      if (entered !== undefined) (field.setValueHandler ?? field.setValue).call(field, entered);
      field.on("change", write);
    }
    this.element.addEventListener("input", write, { signal: this.__lifetime });
  }

  /** One hour from now or, if the calendar shows another day, from the time that it shows. */
  #proposeTimes(): EventTimes {
    const shown = this.getOption("currentCalenderDateAndTime") as Date | undefined;
    const today = DatetimeUtil.getCurrentDatetime(DatetimeUtil.getSaveFormat("datetime"));
    const isOtherDay = shown && !DatetimeUtil.isSame(shown, today);
    const start = isOtherDay ? DatetimeUtil.convertDatetimeForSave(shown) : DatetimeUtil.getCurrentDatetimeGMT();
    return { start, end: DatetimeUtil.manipulateDatetime(start, "hours", 1) };
  }

  async #leave(text: string): Promise<void> {
    await KLOR.Msg.confirm({ title: translatePageWords("Error"), text, buttons: ["OK"] });
    this.done();
  }

  override onShow(): void {
    this.#logger.info("DPX Event View showing");
    this.deliveryEngine.blockSyncPopUp();
  }

  override onHide(): void {
    this.#logger.info("DPX Event View hiding");
    this.deliveryEngine.allowSyncPopUp();
  }

  /** Stores the event if it has no errors, and if the technician accepts its warnings. */
  async save(): Promise<void> {
    return this.#answerTap(async () => {
      this.#logger.info("Performing Save action");
      const times = this.#times.getTimes();
      const { subject } = this.#texts.getTexts();
      const errors = this.#findWrongTimes() ?? findErrors(times, this.#object.name);
      if (!subject.trim()) errors.push(translatePageWords("Subject is required field."));
      const warnings = findWarnings(times, this.deliveryEngine.getDataModel(), { begunAt: this.#begunAt });
      if (await mayBeStored(errors, warnings)) await this.confirmValidationWarning();
      else this.#showMissing();
    });
  }

  get #timeFields(): Field[] {
    return ["startDateTime", "endDateTime"].map((id) => this.down<Field>(`#${id}`)!);
  }

  /** What is wrong with texts that aren't times. For the rules about times, these fields are empty. */
  #findWrongTimes(): string[] | undefined {
    const unreadable = this.#timeFields.filter((field) => field.isValid().isInvalid);
    if (unreadable.length === 0) return undefined;
    return unreadable.map((field) => escapeMarkup(complaintAbout(String(field.getLabel()), field.isValid())));
  }

  /** Marks the fields that still have to be filled, and goes to the first of them. */
  #showMissing(): void {
    const missing = [...this.#timeFields, this.down<Field>("#subject")!].filter(
      (field) => !String(field.getValue() ?? "").trim(),
    );
    for (const field of missing) {
      markAsWrong(field, true);
      field.on("change", () => markAsWrong(field, false), undefined, { single: true });
    }
    missing[0]?.scrollIntoView();
  }

  /** Goes back to the calendar only once the event is stored, so that nobody has to type it again. */
  async confirmValidationWarning(): Promise<void> {
    this.blockApplication();
    this.#draft.writeWaiting(); // the device may go off during the save
    // another module's operation may answer with nothing
    const answer: NewEventAnswer = (await withFallback(this.#store(), (reason) => ({ error: String(reason) }))) ?? {};
    this.unblockApplication();
    if (answer.recordId) {
      this.#draft.forget();
      this.#logger.info("Adding record in Recent items table");
      noteRecent(answer.recordId, "CREATE", answer.objectName);
      if (this.#recordId) this.#tellOthers(answer.objectName);
      this.done({ refreshEvents: true });
      Module.instance.checkResponseStatus();
      return;
    }
    this.#logger.info("Unable to add record in Recent items table, due to incomplete information");
    const text = escapeMarkup(translatePageWords(answer.error ?? "The event could not be saved."));
    this.__application.showMessage({ type: "ERROR", text, buttons: ["OK"] });
  }

  #store() {
    const { start: startDateTime, end: endDateTime } = this.#times.getTimes();
    return request(this.__application, "DPXEVENTDELIVERY.SAVE_NEW_EVENT", {
      type: "create",
      objectName: this.#object.name,
      startDateTime,
      endDateTime,
      ...this.#texts.getTexts(),
      whatId: this.#recordId,
      draft: this.#draft,
    });
  }

  /**
   * Has the page of the visited record show the event, and open calendars further back read their events again. The calendar
   * that the technician comes from does so anyway.
   */
  #tellOthers(type: string): void {
    const changedData = [{ attributes: { type } }, { Id: this.#recordId }];
    const change = { type: "EDIT", engine: this.deliveryEngine, changedData };
    void ExtensionRunner.run(this, "com.tarvonel.client.onDataChange", change);
  }

  override async cancel(): Promise<void> {
    return this.#answerTap(async () => {
      this.#logger.info("Performing Cancel action");
      if ((await confirmCancel()) !== "DISCARD") return;
      this.#draft.forget();
      this.done();
    });
  }

  override handleHardwareBack(): boolean {
    void this.cancel();
    return true;
  }

  /** Ignores taps before the fields are there, and while an earlier one is being handled. */
  async #answerTap(answer: () => Promise<void>): Promise<void> {
    if (!this.isApplicationBlocked()) await this.#alone(answer);
  }
}

const eventview = "com.tarvonel.client.dpxeventdelivery.ui.largemodern.eventview";
define(`${eventview}.CreateEventView`, "dpx.event.createeventview", CreateEventView);
