/*
 * Renders an event as a coloured strip with an optional sign, beside a title and an optional
 * place; lit-html inserts the data as text, not as markup.
 */
import { html, nothing, type TemplateResult } from "lit-html";
import { styleMap } from "lit-html/directives/style-map.js";
import { priorityIn } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxeventdeliveryoperations/priorities";
import type { CalendarEvent } from "#toolkit/calendar/events/event-record";
import type { Row } from "#toolkit/toolkit";

/** The customer and the place; the colour and the sign show the priority. */
export function eventBar(data: Row): TemplateResult {
  // The default applies only to undefined; a null priority goes to priorityIn as it is.
  const { priority = "Other", css, account, subject, place, location } = data as Partial<CalendarEvent>;
  const { sign } = priorityIn({ priority });
  const where = place || location;
  // styleMap leaves out a null value, so an event without a colour sets no --priority of its own.
  return html`<div class="klor-event-colorbar" style=${styleMap({ "--priority": css || null })}>
      <i class="klor-event-icon-${priority} ${sign}" ?hidden=${!sign}></i>
    </div>
    <div class="klor-event-container">
      <div class="klor-event-title">${account || subject}</div>
      ${where ? html`<div class="klor-event-location">${where}</div>` : nothing}
    </div>`;
}
