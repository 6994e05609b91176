import type { PageDescription } from "../page-layout.ts";

/** A page may do without any of these. */
export function addMissingLists(page: PageDescription): void {
  const { header } = page;
  page.details ??= [];
  header.sections ??= [];
  header.pageEvents ??= [];
  header.buttons ??= [];
  for (const section of [...header.sections, ...page.details]) section.fields ??= [];
}
