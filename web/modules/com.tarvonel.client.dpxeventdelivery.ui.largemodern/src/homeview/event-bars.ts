/** The text on an appointment, in days, weeks and months. */
import { html, nothing, type TemplateResult } from "lit-html";
import { priorityIn } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxeventdeliveryoperations/priorities";
import type { CalendarEvent } from "#toolkit/calendar/events/event-record";
import { translate, translateWords } from "#toolkit/core/texts";
import type { Row } from "#toolkit/toolkit";

/**
 * In minutes. An appointment of exactly 60 still counts as short.
 */
const HOUR = 60;

export function dayBar(data: Row): TemplateResult {
  const event = data as Partial<CalendarEvent>;
  // The name becomes part of the class names, by which the style sheet in priority-colors.ts finds
  // the bar's colour. An empty sign hides the priority's icon but leaves it in the document.
  const { name, sign } = priorityIn(event);
  return html`<div class="dpxevent-day">
    <div class="dpxevent-colorbar dpxevent-colorbar-${name}">
      <div class="dpxevent-signs">
        ${event.isRecordInConflict ? html`<i class="dpxevent-icon-conflict"></i>` : nothing}
        ${event.hasSLA ? html`<i class="dpxevent-icon-sla"></i>` : nothing}
        <i class="dpxevent-icon-${name} ${sign}" ?hidden=${!sign}></i>
      </div>
    </div>
    <div class="dpxevent-text">${drawWords(event)}</div>
    ${drawEditSign("dpxevent-icon-edit")}
  </div>`;
}

export function weekBar(data: Row): TemplateResult {
  const event = data as Partial<CalendarEvent>;
  const { name, sign } = priorityIn(event);
  // The priority's sign is a class of the bar itself here, not an icon in the colour bar, and
  // conflicts and SLAs are not shown.
  return html`<div class="dpxevent-week dpxevent-icon-${name} ${sign}">
    <div class="dpxevent-colorbar dpxevent-colorbar-${name}"></div>
    <div class="dpxevent-text">${drawWords(event)}${drawEditSign("dpxevent-icon-edit-weekview")}</div>
  </div>`;
}

export function monthLine(data: Row): TemplateResult {
  const event = data as Partial<CalendarEvent>;
  return html`<li class="dpxevent-month ${event.moreCount ? "dpxevent-more" : ""}">${monthText(event)}</li>`;
}

function monthText(event: Partial<CalendarEvent>): string {
  const { moreCount } = event;
  // A count of 0 or none falls through to the appointment's own name.
  if (moreCount) return translateWords("{{moreCount}} More...", { moreCount });
  return shortName(event);
}

/** The customer to visit, or what else is planned. */
function shortName({ woName, account, subject }: Partial<CalendarEvent>): string {
  // The customer counts only together with a work order. With the customer "Dairy" but neither
  // work order nor subject, the result is "No Subject".
  return (woName && account) || subject || noSubject();
}

/** Includes the work order's name, which tells the appointment from others with the same customer. */
export function fullName(event: Partial<CalendarEvent>): string {
  // Gives "WO-1 · Dairy" for a work order with a customer. Without a work order the filter drops
  // the empty part, so no separator is left at the front.
  return [event.woName, shortName(event)].filter(Boolean).join(" · ");
}

function noSubject(): string {
  return translateWords("No Subject");
}

function drawWords(event: Partial<CalendarEvent>): TemplateResult {
  const { multiDayEvent, multiDayEventIndex, techSubject } = event;
  // A function, so that the line is built only for appointments of several days. The index is
  // shown as it is: 2 gives "Day 2".
  const drawDay = () =>
    html`<div class="dpxevent-day-indicator">${translate("IPAD006_TAG232", "Day")} ${multiDayEventIndex}</div>`;
  // A techSubject replaces all the usual lines, even the work order's name; only the day stays
  // above it.
  const words = techSubject ? html`<div class="dpxevent-techSubject">${techSubject}</div>` : drawLines(event);
  return html`${multiDayEvent ? drawDay() : nothing}${words}`;
}

/** The customer and the place, with the tasks if one of them is missing. */
function drawLines({ woName, account, location, subject = "", duration }: Partial<CalendarEvent>): TemplateResult {
  if (!woName) return html`<div class="dpxevent-non-wo-title">${subject || noSubject()}</div>`;
  // A missing duration becomes NaN, which is not at most 60, so such an appointment is treated as
  // long.
  const length = Number(duration) <= HOUR ? "short" : "long";
  // "Pump; Seal" becomes two lines, "Pump" and "Seal". lit-html inserts each task as text, so
  // markup in a subject is shown and not run. These lines are used only if the customer or the
  // place is missing.
  const tasks = html`<div class="dpxevent-${length}-duration">
    ${subject.split(";").map((task) => html`<div>${task.trim()}</div>`)}
  </div>`;
  return html`<div class="dpxevent-title">${woName}</div>
    ${account ? html`<div class="dpxevent-account">${account}</div>` : nothing}
    ${location ? html`<div class="dpxevent-location">${location}</div>` : nothing}
    ${account && location ? nothing : tasks}`;
}

/** A sign that is hidden until a long press. */
function drawEditSign(name: string): TemplateResult {
  return html`<div class="${name} dpxevent-icon-edit-hidden"><span class="x-sign icon-edit"></span></div>`;
}
