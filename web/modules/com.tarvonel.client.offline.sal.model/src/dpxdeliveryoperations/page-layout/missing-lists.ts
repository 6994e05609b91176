import type { PageDescription } from "../page-layout.ts";

/** Makes an empty list of whatever stands in the place of one, and leaves out what is null, so that nobody else has to check. */
export function addMissingLists(page: PageDescription): void {
  const { header } = page;
  makeLists(page, "details");
  makeLists(header, "sections", "pageEvents", "buttons");
  for (const section of page.details) makeLists(section, "events");
  for (const button of header.buttons) makeLists(button, "buttonEvents");
  for (const section of [...header.sections, ...page.details]) {
    makeLists(section, "fields");
    for (const field of section.fields) makeLists(field, "fieldEvents");
  }
}

function makeLists<Owner extends object>(owner: Owner, ...names: (keyof Owner)[]): void {
  for (const name of names) {
    const list: unknown = owner[name];
    Object.assign(owner, { [name]: Array.isArray(list) ? list.filter(Boolean) : [] });
  }
}
