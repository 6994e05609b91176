import { readData } from "#org/data-files";

interface Template {
  template: object;
  mappings: object[];
}

const { templates, ...shown } = readData<{ templates: Record<string, Template> } & Record<string, unknown>>(
  "configuration/explorer",
);

/** What the explorer shows and checks. */
export const explorerConfiguration = shown;

/** What a machine consists of, by the id that installed products name. */
export function explorerTemplate(id: string): Template | undefined {
  return templates[id];
}
