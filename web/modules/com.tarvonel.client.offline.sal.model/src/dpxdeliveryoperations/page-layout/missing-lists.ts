import type { PageDescription } from "../page-layout.ts";

/** Adds empty lists for what a page goes without, so that nobody has to check. */
export function addMissingLists(page: PageDescription): void {
  const { header } = page;
  page.details ??= [];
  header.sections ??= [];
  header.pageEvents ??= [];
  header.buttons ??= [];
  for (const section of [...header.sections, ...page.details]) section.fields ??= [];
}
