import { escapeMarkup } from "#lib/utils";

let arePlain = false;

/**
 * From now on every caption of the page, whether of a button, a title or a message, is the plain text that it stands for:
 * names of records can't become markup anywhere. `html` stays what it is.
 */
export function takeCaptionsAsText(): void {
  arePlain = true;
}

/** The markup that shows a caption. */
export function captionMarkup(caption: string | null | undefined): string {
  return arePlain ? escapeMarkup(String(caption ?? "")) : (caption ?? "");
}
