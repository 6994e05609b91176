/** The parts of a document on screen: the spinner, the button that finishes the document, and the page itself. */
import { packageName } from "#lib/utils";
import { createMask } from "#toolkit/core/mask";
import { Constants } from "../constants.ts";
import { readTemplate } from "./template-markup.ts";

export function createSpinner(): HTMLElement {
  const spinner = createBlock(Constants.DOCUMENT_SPINNER);
  spinner.append(createMask({ transparent: true }));
  return spinner;
}

export function createButton(blockId: string, id: string, text: string, onClick: () => void): HTMLElement {
  const button = Object.assign(document.createElement("input"), { type: "button", id, value: text });
  button.className = "opdoc-finalize-button-active";
  button.addEventListener("click", onClick);
  const block = createBlock(blockId);
  block.append(button);
  return block;
}

/** The template, still unfilled and hidden. */
export function createPage(template: string): HTMLElement {
  const page = createBlock(Constants.DOCUMENT_PAGE);
  page.hidden = true;
  for (const outcome of ["load", "error"]) page.addEventListener(outcome, markMissing, true);
  page.append(readTemplate(template));
  return page;
}

/** Says what is missing from the document, also in print. Nothing that the template fixes to the page's top covers it. */
export function createNotice(text: string): HTMLElement {
  const notice = Object.assign(document.createElement("p"), { textContent: text });
  notice.style.cssText =
    "position: relative; z-index: 1; padding: 8px; border: 2px solid; background: white; color: black; font-weight: bold";
  return notice;
}

/** Marks pictures that could not be loaded: without a connection, those from the web are missing. */
function markMissing({ target, type }: Event): void {
  (target as Element).toggleAttribute("data-missing", type === "error");
}

/** Replaces the template's place for checklists with a table that has a row for each of them. */
export function expandChecklists(template: string, alias: string): string {
  const checklist = (field: string) => `$D.${alias}.${packageName(field)}`;
  const call = `{{$F.CHECKLIST(${checklist("ChecklistJSON__c")},${checklist("ChecklistMetaJSON__c")})}}`;
  const heading = `<th class="theader" role="presentation" klor-data="${call}">\t&nbsp;</th>`;
  const table = `<table border="0" cellpadding="0" cellspacing="0" style="width: 100%" klor-data="{{$D.${alias}}}">`;
  const markup = `<div class="part-details">${table}<thead><tr>${heading}</tr></thead></table></div>`;
  return template.replace("{{$F.CHECKLIST()}}", () => markup);
}

/**
 * The markup of a finished document. Its style rules come first, and nothing in it reacts to taps. Places that nobody has signed
 * are left out. Below a signature, the title of its button stays as text: it says who has signed.
 */
export function finishedMarkup(page: Element, styles = ""): string {
  keepEntries(page);
  const copy = page.cloneNode(true) as Element;
  for (const area of copy.querySelectorAll("[signature-name]")) {
    const place = area.closest(`#${CSS.escape(area.getAttribute("signature-name")!)}`);
    if (!place?.querySelector("img[klor-data]")) place?.remove();
  }
  for (const button of copy.querySelectorAll("img + button[signature-name]")) {
    button.outerHTML = `<div style="break-before: avoid">${button.innerHTML}</div>`;
  }
  for (const button of copy.querySelectorAll("button[signature-name]")) button.remove();
  for (const element of copy.querySelectorAll("[onclick]")) {
    for (const name of ["onclick", "role", "tabindex", "aria-label"]) element.removeAttribute(name);
  }
  return styles + copy.innerHTML.replace(styles, "");
}

/** Writes what the customer has typed, ticked or chosen into the markup, which otherwise has only the template's values. */
function keepEntries(page: Element): void {
  for (const input of page.querySelectorAll("input")) input.defaultChecked = input.checked;
  for (const option of page.querySelectorAll("option")) option.defaultSelected = option.selected;
  const fields = page.querySelectorAll<HTMLInputElement | HTMLTextAreaElement>("input, textarea");
  for (const field of fields) field.defaultValue = field.value;
}

function createBlock(id: string): HTMLElement {
  return Object.assign(document.createElement("div"), { id });
}
