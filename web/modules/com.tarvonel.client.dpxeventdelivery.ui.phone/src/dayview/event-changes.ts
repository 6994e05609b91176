/*
 * Shows a sheet of actions for an event and carries out the one chosen. A button first closes the
 * sheet, which resolves the promise of changeEvent, and then starts its action, so the caller
 * waits for the choice but not for the editing or deleting. Editing leads to another app; deleting
 * asks once more and then sends a request to the delivery engine.
 */
import { KLOR } from "#lib/utils";
import type { CalendarView } from "#modules/com.tarvonel.client.dpxeventdelivery/src/screens";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import type { CalendarEvent, CalendarEventRecord } from "#toolkit/calendar/events/event-record";
import { swallowClick } from "#toolkit/core/gestures";
import { translateWords } from "#toolkit/core/texts";
import type { Item } from "#toolkit/toolkit";
import { closeWith } from "./close-with.ts";

/**
 * Offers to edit or delete an event; an event that is for a record can't be deleted here. Resolves when the sheet has closed.
 */
export function changeEvent(view: CalendarView, event: CalendarEventRecord): Promise<void> {
  const { event_id: id, what_id } = event.raw as unknown as CalendarEvent;
  // The handler refers to the sheet, which is created further down; it is there by the time a
  // button can be tapped.
  const button = (text: string, answer?: () => void, look: object = {}) => {
    const handler = () => {
      // Closed before the answer, so that the question about deleting doesn't open on top of the
      // sheet.
      sheet.destroy();
      answer?.();
    };
    return { xtype: "klor.button", text: translateWords(text), handler, ...look } as Item;
  };
  const edit = button("Edit Appointment", () => editEvent(view, id!), { iconCls: "icon-edit" });
  const look = { iconCls: "icon-trashcan", cls: "x-danger-button" };
  const remove = button("Delete Appointment", () => void deleteEvent(view, id!), look);
  const items = [edit, ...(what_id ? [] : [remove]), button("Cancel")];
  const choices = { xtype: "klor.verticalpanel", halign: "full", items } as Item;
  swallowClick(); // the finger that holds the event may be lifted over a button
  const size = { width: "100%", height: "auto" };
  const sheet = KLOR.showDialog(choices, { cls: "dpx-action-sheet", ...size, hideOnMaskTap: true });
  closeWith(view, sheet);
  // The destroy event covers the buttons, a tap on the mask and the end of the view alike.
  return new Promise((resolve) => sheet.on("destroy", () => resolve()));
}

/**
 * The platform's service finds the page for the event and reports its process through the
 * callback; only then does the console change to the other app.
 */
function editEvent(view: CalendarView, key: string): void {
  view.__state = "edit";
  KLOR.getClient()
    .getServiceInstance("com.tarvonel.client.dpxevent.platformspecifics")!
    .editRecord({
      key,
      callback: (KLOR_processId, KLOR_recordId) =>
        view.changeConsoleApp({ app: "dpxdelivery", view: "edit", options: { KLOR_processId, KLOR_recordId } }),
    });
}

async function deleteEvent(view: CalendarView, recordId: string): Promise<void> {
  const ui = "klor-button-square";
  const answer = await KLOR.Msg.confirm({
    title: translateWords("Delete Appointment?"),
    text: translateWords("This will remove this appointment from your calendar."),
    buttons: [
      { itemId: "btnEventCancel", text: translateWords("Cancel"), ui },
      { itemId: "btnEventDelete", text: translateWords("Delete"), ui, cls: "x-danger-button" },
    ],
  });
  // Goes on only for the delete button's own id; any other answer keeps the event.
  if (answer !== "btnEventDelete") return;
  // Passes on the pending request, which resolves to undefined on success or to an object with an
  // error.
  await view.__showOutcome(request(view.deliveryEngine, "DPXEVENTDELIVERY.DELETE_EVENT_DATA", { recordId }));
}
