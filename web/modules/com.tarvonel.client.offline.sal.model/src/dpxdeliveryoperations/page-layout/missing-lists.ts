import type { PageDescription } from "../page-layout.ts";

/** Adds the lists that a page lacks as empty ones, so that no other code has to check for them. */
export function addMissingLists(page: PageDescription): void {
  const { header } = page;
  page.details ??= [];
  header.sections ??= [];
  header.pageEvents ??= [];
  header.buttons ??= [];
  for (const section of [...header.sections, ...page.details]) section.fields ??= [];
}
