/*
 * Builds the content of a pin's box as a detached element, which the caller has to place. lit-html
 * inserts title and address as text, so markup in them is not interpreted. The buttons only call
 * the functions that were passed in.
 */
import { html, render } from "lit-html";
import { DatetimeUtil } from "#lib/datetimeutils";
import type { CalendarEventRecord } from "#toolkit/calendar/events/event-record";
import { translateWords } from "#toolkit/core/texts";
import { readableAddress } from "./addresses.ts";

/**
 * `describeOrder` takes both functions out of the object, so they must not rely on `this`.
 */
export interface OrderActions {
  showDetails(): void;
  showDirections(): void;
}

/** The content of the box that opens when a work order's pin is tapped. */
export function describeOrder(order: CalendarEventRecord, { showDetails, showDirections }: OrderActions): HTMLElement {
  const start = order.get("start") as Date;
  // Used for the time and for the date. In English, 16 June 2026 reads "Tue Jun 16, 2026"; other
  // languages use the format "LL".
  const write = (format: string) => DatetimeUtil.getFormattedDatetime(start, format);
  const content = document.createElement("div");
  render(
    html`<div class="dpxevent-popup-top">
        <span>${order.get("title")}</span>
        <button class="x-button x-component x-main-button" type="button" id="details-button" @click=${showDetails}>
          <span class="x-button-text">${translateWords("Details")}</span>
        </button>
      </div>
      <div class="dpxevent-popup-body">
        <div class="dpxevent-popup-when">
          <span class="dpxevent-popup-time">${write(DatetimeUtil.getDefaultTimeFormat())}</span
          ><span>${write(DatetimeUtil.getLocale() === "en" ? "ddd MMM D, YYYY" : "LL")}</span>
        </div>
        <div class="dpxevent-popup-where">${readableAddress(order.get("address") ?? {})}</div>
        <button class="x-button x-component" type="button" id="get-directions-button" @click=${showDirections}>
          <span class="x-button-text">${translateWords("Get Directions")}</span>
        </button>
      </div>`,
    content,
  );
  return content;
}
