/*
 * Turns an attachment into a lit-html row: a check box while files are being chosen, a picture or
 * a sign, the name with its date, and at the end a status or a download sign if the file isn't
 * here yet. Nothing is remembered between calls. Everything is read from the file and the store,
 * so a change becomes visible only when the row is drawn again.
 */
import { html, nothing, type TemplateResult } from "lit-html";
import { DatetimeUtil } from "#lib/datetimeutils";
import {
  type Attachment,
  drawPicture,
  type FileStore,
  isImage,
  isSelectable,
  isVideo,
} from "#modules/com.tarvonel.client.dpxdelivery/src/screens/files";
import { translatePage, translatePageWords } from "#toolkit/core/texts";
import { fileIcon } from "#toolkit/fields/file-icon";

/** Draws a file: its type, its name, its age, and whether it has to be downloaded. */
export function drawFile(file: Attachment, store: FileStore): TemplateResult {
  // A file that is here is never faint. One that isn't is faint while files are being chosen, even
  // with a connection, and whenever there is no connection.
  const isFaint = !file.isHere && (store.__isChoosing || !store.isConnected);
  const isComing = file.status === "downloading" && store.isConnected;
  return html`${store.__isChoosing ? drawCheck(file, store) : nothing}
    ${drawKind(file)}
    <div class="x-row-body">
      <div class="x-row-name ${isFaint ? "dpx-attachment-icon-inactive" : ""}">${file.name}</div>
      <div class="x-row-text">${DatetimeUtil.getFormattedDatetime(file.last_modified)}</div>
      ${isComing ? html`<div class="klor-progressbar"><span class="klor-progressbar"></span></div>` : nothing}
    </div>
    ${file.isHere || isComing ? nothing : drawStatus(file, isFaint)}`;
}

function drawCheck(file: Attachment, store: FileStore): TemplateResult {
  // An inert box takes neither focus nor taps, so a tap lands on the row and the store alone
  // decides what is checked. It is set as a property, since the attribute would only give the
  // initial state.
  return html`<input type="checkbox" class="x-check" inert .disabled=${!isSelectable(file)} .checked=${store.__isChosen(file)} />`;
}

function drawKind(file: Attachment): TemplateResult {
  const { name, isHere, realPath } = file;
  const kind = html`<div class="dpx-attachment-picture ${isHere ? "" : "dpx-attachment-icon-inactive"}">
    <span class="x-sign ${signOf(file)}" aria-hidden="true"></span>
  </div>`;
  // An image without a path keeps its sign, and so does a file of another kind, whatever its path.
  return isImage(name) && realPath ? drawPicture(realPath, "dpx-attachment-picture", kind) : kind;
}

function signOf({ name, type, isHere }: Attachment): string {
  if (isImage(name)) return "icon-image";
  if (isVideo(name)) return isHere ? "icon-play" : "icon-video";
  return fileIcon(type.toLowerCase());
}

function drawStatus({ status }: Attachment, isFaint: boolean): TemplateResult {
  const activity = isFaint ? "dpx-attachment-icon-inactive" : "";
  // Any status takes the place of the download sign. One that is neither "waiting" nor
  // "downloading" is shown as an error.
  if (status) return html`<span class="dpx-attachment-status ${activity}">${statusText(status)}</span>`;
  const label = translatePageWords("Download");
  return html`<span class="x-disclosure icon-cloud-download ${activity}" role="img" aria-label=${label}></span>`;
}

/** A running download shows a progress bar instead, if there is a connection. */
function statusText(status: Attachment["status"]): string {
  if (status === "waiting") return translatePage("TAG0070", "Queued");
  if (status === "downloading") return translatePage("TAG0074", "Retrying");
  return translatePage("TAG0045", "Error");
}
