import { readData } from "#org/data-files";

interface Template {
  template: object;
  mappings: object[];
}

interface Configuration {
  templates: Record<string, Template>;
  filters: { name: string }[];
  actions: { name: string }[];
  dataValidationRules: { rule: { errorMessage: string } }[];
}

const { templates, ...shown } = readData<Configuration>("configuration/explorer");

/** The explorer's configuration, in the technician's language. */
export function explorerConfiguration(inWords: (english: string) => string) {
  const named = <Named extends { name: string }>(row: Named) => ({ ...row, name: inWords(row.name) });
  return {
    ...shown,
    filters: shown.filters.map(named),
    actions: shown.actions.map(named),
    dataValidationRules: shown.dataValidationRules.map(({ rule, ...conditions }) => ({
      ...conditions,
      rule: { ...rule, errorMessage: inWords(rule.errorMessage) },
    })),
  };
}

/** The parts of a machine, by the id that installed products name. */
export function explorerTemplate(id: string): Template | undefined {
  return templates[id];
}
