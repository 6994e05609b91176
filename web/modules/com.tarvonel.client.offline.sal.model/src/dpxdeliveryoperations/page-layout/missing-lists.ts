import type { PageDescription } from "../page-layout.ts";

/** Adds empty lists where a page has none, so that other code doesn't have to check for them. */
export function addMissingLists(page: PageDescription): void {
  const { header } = page;
  page.details ??= [];
  header.sections ??= [];
  header.pageEvents ??= [];
  header.buttons ??= [];
  for (const section of [...header.sections, ...page.details]) section.fields ??= [];
}
