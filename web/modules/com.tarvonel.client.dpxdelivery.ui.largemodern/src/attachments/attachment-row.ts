/*
 * Draws one row of the file list as a lit template, from the file and the state its list passes
 * in. The row holds an optional selector, a thumbnail with the size, the name and description, and
 * one action at the end. It handles no taps itself: the section that owns the list recognises the
 * options, delete and cancel controls by their CSS classes, so those names must stay the same in
 * both places.
 */
import { html, nothing, type TemplateResult } from "lit-html";
import {
  type Attachment,
  drawPicture,
  isImage,
  isSelectable,
  isVideo,
} from "#modules/com.tarvonel.client.dpxdelivery/src/screens/files";
import { translatePage, translatePageWords } from "#toolkit/core/texts";
import { bytesToSize } from "#toolkit/toolkit";

/** The state of a row, apart from the file itself. */
export interface RowState {
  /**
   * Also changes the words for a running download: without a connection it reads "Retrying..." and
   * shows no progress bar.
   */
  isConnected: boolean;
  /** Whether the file is selected. Missing while no files are being selected. */
  isChosen?: boolean;
  /** Whether the row was swiped, and offers to delete its file. */
  isSwiped: boolean;
}

/** Draws a file: its type and size, its name, and what can be done with it. */
export function drawAttachment(attachment: Attachment, state: RowState): TemplateResult {
  const { name, description, size, status } = attachment;
  // An isChosen of false still means that files are being selected. With a connection and isChosen
  // false, mayFetch is false and a download icon is drawn as inactive.
  const mayFetch = state.isConnected && state.isChosen === undefined;
  // The name looks inactive only if the file is neither on the device nor can be fetched now.
  const nameState = attachment.isHere || mayFetch ? "" : "dpx-attachment-icon-inactive";
  return html`<div class="dpx-attachment ${state.isSwiped ? "klor-list-row-swiped" : ""}">
    ${state.isChosen === undefined ? nothing : drawSelector(attachment, state.isChosen)}
    <div class="dpx-attachment-thumb">${drawThumbnail(attachment)}<span>${bytesToSize(size)}</span></div>
    <div>
      <div class="dpx-attachment-name ${nameState}">${name}</div>
      ${description ? html`<div class="dpx-attachment-description">${description}</div>` : nothing}
      ${status === "downloading" && state.isConnected ? drawProgress() : nothing}
    </div>
    ${state.isSwiped ? drawDeletion() : drawAction(attachment, state, mayFetch ? "active" : "inactive")}
  </div>`;
}

/** A progress bar without a percentage, since the device can't say how much of a file has arrived. */
function drawProgress(): TemplateResult {
  return html`<div class="dpx-attachment-progress klor-progress-busy"><div class="klor-progressbar"></div></div>`;
}

function drawSelector(attachment: Attachment, isChosen: boolean): TemplateResult {
  // A file that can't be selected gets an empty element in place of the checkbox.
  if (!isSelectable(attachment)) return html`<span class="dpx-attachment-blank-selector"></span>`;
  const marker = isChosen ? "dpx-attachment-checked-selector" : "dpx-attachment-unchecked-selector";
  // The dot before "checked" sets the property, not the attribute. The attribute gives only the
  // initial state, so it would no longer change a box once that has been toggled.
  return html`<input type="checkbox" class="x-check ${marker}" tabindex="-1" aria-label=${attachment.name} .checked=${isChosen} />`;
}

function drawThumbnail({ name, type, isHere, realPath }: Attachment): TemplateResult {
  // A picture needs a path to load from. An image without one falls through to the plain icon
  // below, so "a.jpg" with no realPath gets "dpx-attachment-image-icon".
  if (isImage(name) && realPath) {
    const sheet = html`<div class="dpx-attachment-image-icon">${type}</div>`;
    return drawPicture(realPath, "dpx-attachment-thumb-preview", sheet);
  }
  if (isVideo(name) && isHere) return html`<div class="dpx-attachment-play-icon"></div>`;
  const kind = isImage(name) ? "image" : isVideo(name) ? "video" : "file";
  return html`<div class="dpx-attachment-${kind}-icon">${type}</div>`;
}

function drawDeletion(): TemplateResult {
  return drawIcon("dpx-attachment-delete-icon", "icon-trashcan", translatePage("TAG0040", "Delete"));
}

/**
 * The order of the cases matters: an error comes before everything else, so "Retry" shows even for
 * a file on the device. Next, a file that is here gets its options whatever its status. Only then
 * does an empty status mean that a download can be offered; "waiting" and "downloading" are left
 * for the text.
 */
function drawAction({ isHere, status }: Attachment, { isConnected }: RowState, activity: string): TemplateResult {
  if (status === "error") {
    return drawIcon("dpx-attachment-cloud-error-icon", "icon-cloud-error", translatePage("TAG0073", "Retry"));
  }
  if (isHere) return drawIcon("dpx-attachment-options-icon", "icon-list", translatePageWords("Options"));
  if (!status) {
    const classes = `dpx-attachment-icon dpx-attachment-icon-${activity}`;
    return drawIcon(classes, "icon-cloud-download", translatePageWords("Download"));
  }
  return html`<div class="dpx-attachment-text dpx-attachment-icon-${activity}">${statusText(status, isConnected)}</div>`;
}

function statusText(status: Attachment["status"], isConnected: boolean): unknown {
  if (status === "downloading") {
    return isConnected ? translatePageWords("Downloading...") : translatePage("TAG0074", "Retrying...");
  }
  // Only "waiting" gets this far, so a download that has begun has no cancel button.
  const cancel = translatePageWords("Cancel");
  return html`${translatePage("TAG0070", "Waiting...")}
    <button type="button" class="dpx-attachment-cancel-text">${cancel}</button>`;
}

/**
 * The icon itself is hidden from screen readers, so the label is the button's only name for them.
 */
function drawIcon(classes: string, icon: string, label: string): TemplateResult {
  return html`<button type="button" class="x-tap-sign ${classes}" aria-label=${label}>
    <span class="x-sign ${icon}" aria-hidden="true"></span>
  </button>`;
}
