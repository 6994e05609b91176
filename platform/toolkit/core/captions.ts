import { escapeMarkup } from "#lib/utils";

let arePlain = false;

/**
 * Makes the page escape all captions from now on, of buttons, titles and messages alike, so that the name of a record can't
 * become markup anywhere. The option `html` still takes markup.
 */
export function takeCaptionsAsText(): void {
  arePlain = true;
}

/** The markup that shows a caption. */
export function captionMarkup(caption: string | null | undefined): string {
  return arePlain ? escapeMarkup(String(caption ?? "")) : (caption ?? "");
}
