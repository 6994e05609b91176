/** The values that people type, tick and choose in a document. */
import { readTemplate } from "../engine/template-markup.ts";

const EDITABLE = "[contenteditable]:not([contenteditable=false], [contenteditable] *)";
const FIELDS = "input:not([type=file]), select, textarea";

type Field = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement;

/** One text for each field, in order. Undefined if a place to sign is inside an editable text. */
export function entriesOf(page: Element): string[] | undefined {
  const texts = [...page.querySelectorAll(EDITABLE)];
  if (texts.some((text) => text.querySelector("[signature-name]"))) return undefined;
  return [...texts.map(({ innerHTML }) => innerHTML), ...fieldsIn(page).map(entryOf)];
}

/**
 * Puts entries back into their fields. Returns false, and changes nothing, if the document has other fields by now. Entries
 * that equal the values that the document was `filled` with are left out: nobody typed them, and the record may have changed
 * since.
 */
export function enterAgain(page: Element, entries: readonly string[], filled: readonly string[] = []): boolean {
  if (entriesOf(page)?.length !== entries.length) return false;
  const texts = [...page.querySelectorAll(EDITABLE)];
  for (const [index, text] of texts.entries()) {
    if (entries[index] !== filled[index]) text.replaceChildren(readTemplate(entries[index]!));
  }
  for (const [index, field] of fieldsIn(page).entries()) {
    const place = texts.length + index;
    if (entries[place] !== filled[place]) enter(field, entries[place]!);
  }
  return true;
}

const fieldsIn = (page: Element) => [...page.querySelectorAll<Field>(FIELDS)];

function entryOf(field: Field): string {
  if (field instanceof HTMLSelectElement) return [...field.options].map(({ selected }) => Number(selected)).join("");
  return isTicked(field) ? String(field.checked) : field.value;
}

function enter(field: Field, entry: string): void {
  if (field instanceof HTMLSelectElement) {
    for (const [index, option] of [...field.options].entries()) {
      if (entry[index] === "1" || field.multiple) option.selected = entry[index] === "1";
    }
  } else if (isTicked(field)) field.checked = entry === "true";
  else field.value = entry;
}

function isTicked(field: Field): field is HTMLInputElement {
  return field.type === "checkbox" || field.type === "radio";
}
