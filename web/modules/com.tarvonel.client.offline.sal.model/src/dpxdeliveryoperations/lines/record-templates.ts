/** The initial values of new lines, by process and line section. */
import type { LineSectionDescription } from "../page-layout.ts";

/** Kept as JSON text, so that changes to a layout or a new line don't affect them. */
const templates = new Map<string, string>();

/** Remembers the templates in a process's layout. Called whenever a page gets that layout. */
export function rememberRecordTemplates(processId: string, sections: readonly LineSectionDescription[]): void {
  for (const { dtlLayoutId, recordTemplate } of sections) {
    if (recordTemplate) templates.set(keyOf(processId, dtlLayoutId), JSON.stringify(recordTemplate));
    else templates.delete(keyOf(processId, dtlLayoutId));
  }
}

/** Returns a copy of the values that new lines begin with, or nothing if the section has no template. */
export function getRecordTemplate(processId: string, layoutId: string): Record<string, unknown> | undefined {
  const text = templates.get(keyOf(processId, layoutId));
  return text ? JSON.parse(text) : undefined;
}

function keyOf(processId: string, layoutId: string): string {
  return `${processId}-${layoutId}`;
}
