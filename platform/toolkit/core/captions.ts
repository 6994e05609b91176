import { escapeMarkup } from "#lib/utils";

let arePlain = false;

/**
 * From now on, escapes all captions of the page (of buttons, titles and messages), so that a record's name never becomes
 * markup. The option `html` still takes markup.
 */
export function takeCaptionsAsText(): void {
  arePlain = true;
}

/** The markup that shows a caption. */
export function captionMarkup(caption: string | null | undefined): string {
  return arePlain ? escapeMarkup(String(caption ?? "")) : (caption ?? "");
}
