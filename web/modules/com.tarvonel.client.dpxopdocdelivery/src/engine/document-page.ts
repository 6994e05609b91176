/** The parts of a document on screen: what is waited for, the button that ends it, and the page itself. */
import { packageName } from "#lib/utils";
import { createMask } from "#toolkit/core/mask";
import { Constants } from "../constants.ts";
import { readMarkup } from "./safe-markup.ts";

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
  page.append(readMarkup(template, { isTemplate: true }));
  return page;
}

/** Templates may leave it to the application how checklists look: each gets a row of its own. */
export function expandChecklists(template: string, alias: string): string {
  const checklist = (field: string) => `$D.${alias}.${packageName(field)}`;
  const call = `{{$F.CHECKLIST(${checklist("ChecklistJSON__c")},${checklist("ChecklistMetaJSON__c")})}}`;
  const heading = `<th class="theader" klor-data="${call}">\t&nbsp;</th>`;
  const table = `<table border="0" cellpadding="0" cellspacing="0" style="width: 100%" klor-data="{{$D.${alias}}}">`;
  const markup = `<div class="part-details">${table}<thead><tr>${heading}</tr></thead></table></div>`;
  return template.replace("{{$F.CHECKLIST()}}", () => markup);
}

/** The markup of a document that is done: its rules come first, and nothing in it can be tapped any more. */
export function finishedMarkup(page: Element, styles = ""): string {
  const copy = page.cloneNode(true) as Element;
  for (const button of copy.querySelectorAll("button[signature-name]")) button.remove();
  for (const element of copy.querySelectorAll("[onclick]")) element.removeAttribute("onclick");
  for (const input of copy.querySelectorAll("input")) {
    input.defaultChecked = input.checked; // markup has what the template says, not what the customer has ticked since
    input.defaultValue = input.value;
  }
  return styles + copy.innerHTML.replace(styles, "");
}

function createBlock(id: string): HTMLElement {
  return Object.assign(document.createElement("div"), { id });
}
