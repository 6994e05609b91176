/** What new lines begin with, by the process and the line section. It is known as long as the page lives. */
import type { LineSectionDescription } from "../page-layout.ts";

/** As JSON text, so that nobody who holds a layout or a new line changes them. */
const templates = new Map<string, string>();

/** Takes the templates of a process out of its layout, whenever that is answered. */
export function rememberRecordTemplates(processId: string, sections: readonly LineSectionDescription[]): void {
  for (const { dtlLayoutId, recordTemplate } of sections) {
    if (recordTemplate) templates.set(keyOf(processId, dtlLayoutId), JSON.stringify(recordTemplate));
    else templates.delete(keyOf(processId, dtlLayoutId));
  }
}

/** The values that new lines begin with. Each caller gets a copy. Some sections have no template. */
export function getRecordTemplate(processId: string, layoutId: string): Record<string, unknown> | undefined {
  const text = templates.get(keyOf(processId, layoutId));
  return text ? JSON.parse(text) : undefined;
}

function keyOf(processId: string, layoutId: string): string {
  return `${processId}-${layoutId}`;
}
