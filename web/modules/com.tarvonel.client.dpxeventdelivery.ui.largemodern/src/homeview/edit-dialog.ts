/*
 * Opens a dialog in which the technician gives an event new times or deletes it. The times shown
 * come from the record or from a proposal, and changes go into a draft that can be taken up again
 * after an interruption. Saving checks for errors and warnings, sends the request and closes the
 * dialog without waiting for the outcome. Cancelling, saving, deleting and the end of the calendar
 * view all lead to the dialog's destroy event, which lets sync pop-ups through again and resolves
 * the promise.
 */
import { Deferred, escapeMarkup, KLOR, type Outcome } from "#lib/utils";
import type { CalendarView } from "#modules/com.tarvonel.client.dpxeventdelivery/src/screens";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import { Draft } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/draft";
import { currentIdOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import type { CalendarEvent, CalendarEventRecord } from "#toolkit/calendar/events/event-record";
import { swallowClick } from "#toolkit/core/gestures";
import { translatePageWords } from "#toolkit/core/texts";
import type { Container, Field, Item } from "#toolkit/toolkit";
import { findErrors, findWarnings, mayBeStored } from "../eventview/event-checks.ts";
import { moveEndWith } from "../eventview/moving-end.ts";
import { fullName } from "./event-bars.ts";

/** The calendar behind the dialog. */
export interface EditedCalendar extends CalendarView {
  __selectedEvent?: CalendarEventRecord;
  dialog?: Container;
}

/** The times that the dialog proposes, in server time. */
export type ProposedTimes = Pick<CalendarEvent, "orignalStartDate" | "orignalEndDate">;

/** Times that are being chosen. */
interface UnsavedTimes {
  /**
   * Start and end, in the order of timeFields.
   */
  chosen: string[];
  /** The event's own times, as a text. */
  before: string;
}

/**
 * Lets the technician change an event's times, or delete it. Resolves when the dialog has closed. If they cancel, a dragged bar
 * moves back. The warning is markup.
 */
export function editEvent(
  view: EditedCalendar,
  event: CalendarEventRecord,
  times?: ProposedTimes | null,
  bar?: { undoMove(): void } | null,
  warning?: string | null,
): Outcome<void> {
  const { deliveryEngine } = view;
  const stored = event.raw as unknown as CalendarEvent;
  // Goes along with the update request. It is undefined if the calendar doesn't hold the event.
  const shown = deliveryEngine.getDataModel().__eventData.find(({ Id }) => Id === stored.event_id);
  // The key uses the current id, so a draft written under a local id is still found after a sync
  // has given the event another one.
  const draft = new Draft<UnsavedTimes>(() => `EVENT_TIMES.${currentIdOf(stored.event_id)}`);

  const cancel = () => {
    bar?.undoMove();
    draft.forget();
    close();
  };
  // Leaves the draft alone: if the view is destroyed behind the dialog, the chosen times can be
  // offered again next time.
  const close = () => {
    dialog.hide();
    dialog.destroy();
  };
  const save = async () => {
    // Without a proposal, unchanged times count as a cancel and no request is sent. A proposal is
    // sent even if the technician leaves it as it is, because the fields opened with times that
    // aren't stored yet.
    const [startDate, endDate] = readTimes(dialog);
    // compared with the times shown, since the office may have moved the event meanwhile
    if (!times && startDate === shownStart && endDate === shownEnd) return cancel();
    // A refusal leaves the dialog open, so that other times can be chosen. While the question is
    // waiting for its answer, the dialog may also be destroyed along with the view; then nothing
    // is sent.
    if (!(await isAccepted(view, stored, startDate, endDate)) || dialog.isDestroyed) return;
    const recordId = stored.event_id!;
    const move = request(deliveryEngine, "DPXEVENTDELIVERY.UPDATE_EVENT_DATE", {
      recordId,
      startDate,
      endDate,
      shown,
    });
    // The draft outlives the dialog until the outcome is known, in case the app is interrupted
    // during the request.
    void view.__showOutcome(move).then(() => draft.forget());
    close();
  };
  // The dialog closes, a dragged bar moves back and the draft goes before the technician is asked.
  // Declining the deletion therefore leaves the event with its stored times.
  const remove = () => {
    cancel();
    void deleteEvent(view, stored);
  };

  swallowClick(); // the finger that opened the dialog may be lifted over one of its fields
  view.__selectedEvent = event;
  deliveryEngine.blockSyncPopUp();
  const content = {
    xtype: "klor.verticalpanel",
    cls: "dpxevent-edit-dialog",
    halign: "full",
    items: [
      header(stored, cancel, () => void save()),
      ...(warning ? [notice(warning)] : []),
      timeField("newStartDate", "Start", times?.orignalStartDate ?? stored.orignalStartDate),
      timeField("newEndDate", "End", times?.orignalEndDate ?? stored.orignalEndDate),
      ...(stored.what_id ? [] : [deleteButton(remove)]),
    ],
  } as Item;
  const dialog = KLOR.showDialog(content, { width: 480, height: "auto", maskTapHandler: cancel });
  view.dialog = dialog;
  // Read from the fields, so that save compares like with like, and before keepTimes restores a
  // draft, so that restored times count as a change.
  const [shownStart, shownEnd] = readTimes(dialog);
  moveEndWith(...timeFields(dialog));
  void keepTimes(dialog, draft, `${stored.orignalStartDate} ${stored.orignalEndDate}`, Boolean(times));
  view.on("destroy", close); // a sync may take the whole app away

  const closed = new Deferred<void>();
  dialog.on("destroy", () => {
    // Otherwise the view would keep a listener for each dialog that has closed.
    view.un("destroy", close);
    deliveryEngine.allowSyncPopUp();
    view.__takeKeyboard(); // a sync may have redrawn the event
    closed.resolve();
  });
  return closed.promise();
}

/** Stores the times while they are being chosen, since the device may go off, and gives back those of an interrupted choice. */
async function keepTimes(
  dialog: Container,
  draft: Draft<UnsavedTimes>,
  before: string,
  isProposed: boolean,
): Promise<void> {
  // Passes a function instead of the times. If the dialog is gone when the function runs, it gives
  // undefined and doesn't look for the fields.
  const write = () => draft.write(() => (dialog.isDestroyed ? undefined : { chosen: readTimes(dialog), before }));
  for (const field of timeFields(dialog)) field.on("change", write);
  // Remembered because reading the draft takes time: if the technician changes a field meanwhile,
  // their choice stays and the draft isn't put back.
  const shown = String(readTimes(dialog));
  // Proposed times take precedence over a draft. The null then fails the next comparison, since
  // the text of the event's own times is never undefined.
  const found = isProposed ? null : await draft.read();
  if (found?.before !== before) return; // there are none, or the office has moved the event since
  if (dialog.isDestroyed || String(readTimes(dialog)) !== shown) return;
  // The start has to come first, because setting it can move the end through moveEndWith. For an
  // event from 08:00 to 09:00 with a draft from 08:30 to 09:00, the end may jump to 09:30 before
  // it is set to 09:00; in the reverse order it would stay at 09:30.
  for (const [index, field] of timeFields(dialog).entries()) field.setValue(found.chosen[index]);
}

function isAccepted(view: EditedCalendar, event: CalendarEvent, start: string, end: string): Promise<boolean> {
  // An event that names no object gets the CRM's limit of 14 days.
  const errors = findErrors({ start, end }, event.eventObject || "Event");
  // The id keeps the event from overlapping with itself. No begunAt is given, so a start before
  // the present minute counts as past even if the event is still going on.
  const warnings = findWarnings({ start, end }, view.deliveryEngine.getDataModel(), { eventId: event.event_id });
  return mayBeStored(errors, warnings);
}

async function deleteEvent(view: EditedCalendar, { event_id }: CalendarEvent): Promise<void> {
  const ui = "klor-button-square";
  const answer = await KLOR.Msg.confirm({
    text: translatePageWords("Are you sure you want to delete this appointment? This cannot be undone."),
    buttons: [
      { itemId: "CANCEL", text: translatePageWords("Cancel"), ui },
      { itemId: "DELETE", text: translatePageWords("Delete"), ui, cls: "x-danger-button" },
    ],
  });
  // Closing the question in some other way counts as a no.
  if (answer !== "DELETE") return;
  await view.__showOutcome(request(view.deliveryEngine, "DPXEVENTDELIVERY.DELETE_EVENT_DATA", { recordId: event_id! }));
}

function header(event: CalendarEvent, cancel: () => void, save: () => void): Item {
  return {
    xtype: "klor.headerbar",
    leftItem: { xtype: "klor.button", text: translatePageWords("Cancel"), handler: cancel },
    centerItem: [
      { xtype: "klor.label", text: translatePageWords("Select New Start/End Times") },
      { xtype: "klor.label", cls: "dpxevent-edit-name", text: escapeMarkup(fullName(event)) },
    ],
    rightItem: { xtype: "klor.button", cls: "x-main-button", text: translatePageWords("Save"), handler: save },
  } as Item;
}

function notice(warning: string): Item {
  const sign = '<span class="x-sign icon-warning" aria-hidden="true"></span>';
  // The warning goes in as markup, so a caller has to escape plain texts that it puts into it.
  return { xtype: "klor.label", cls: "x-notice", text: `${sign}<span>${warning}</span>` } as Item;
}

function timeField(itemId: string, label: string, value?: string): Item {
  return { xtype: "klor.field.datetime", itemId, label: translatePageWords(label), labelAlign: "top", value } as Item;
}

function deleteButton(handler: () => void): Item {
  const text = translatePageWords("Delete Event");
  return { xtype: "klor.button", cls: "x-danger-button", iconCls: "icon-trashcan", text, handler } as Item;
}

/**
 * The ids must be those given to timeField in editEvent. Callers rely on the start coming first.
 */
function timeFields(dialog: Container): [start: Field, end: Field] {
  return [dialog.down<Field>("#newStartDate")!, dialog.down<Field>("#newEndDate")!];
}

function readTimes(dialog: Container): [start: string, end: string] {
  const [start, end] = timeFields(dialog).map((field) => String(field.getValue() ?? ""));
  return [start!, end!];
}
