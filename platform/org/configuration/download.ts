/*
 * Lists what devices download as configuration, split into sections that name local tables and CRM
 * objects. Each table has a function instead of finished rows, so its rows are made when somebody
 * asks, from the CRM and the state of that moment. Texts are translated on the way: `named` does
 * it for one column, while some functions get the lookup of words and use it themselves.
 */
import type { TableName } from "#modules/com.tarvonel.client.offline.sal.model/src/tables";
import { expressionConditionRows, expressionRows } from "#org/configuration/conditions";
import { documentDetailRows, documentRows } from "#org/configuration/documents";
import { searchFieldRows, searchFilterRows, searchRows } from "#org/configuration/lookups";
import { mappingRows, sourceUpdateRows } from "#org/configuration/mappings";
import { componentRows, layoutRows, linkedProcessRows, processRows } from "#org/configuration/processes";
import { answerRows, questionRows } from "#org/configuration/questions";
import type { Rows } from "#org/configuration/row";
import { processRuleRows, ruleConditionRows, ruleRows } from "#org/configuration/rules";
import { settingRows, textRows } from "#org/configuration/settings";
import { stepParameterRows, stepRows, wizardRows } from "#org/configuration/wizards";
import type { Crm } from "#org/crm/crm";
import { wordsFor } from "#org/crm/words";
import type { State } from "#org/state";

/** A part of the configuration that devices download separately. */
export interface Section {
  /** The local tables, each with the function that makes its rows. A new table is one line here. */
  tables: { [Name in TableName]?: (asking: { crm: Crm; state: State }) => Rows<Name> };
  /** Objects of the CRM whose records belong to the configuration. */
  objects: TableName[];
}

/**
 * The key of a table has to be a known table name, and its function has to return rows of that
 * very table; the compiler checks both.
 */
export const sections: Record<string, Section> = {
  CONFIGURATION: {
    tables: {
      // Any value of the switch other than undefined counts as a newer configuration, even false
      // or an empty text.
      SFProcess: ({ crm, state }) =>
        named(crm, "process_name", processRows({ isNewer: state.switches.newerConfiguration !== undefined })),
      SFProcessComponent: componentRows,
      SFPageLayout: ({ crm }) => layoutRows(wordsFor(crm)),
      SFExpression: expressionRows,
      // Conditions of expressions and of rules share one local table, so both lists have to go out
      // together.
      SFExpressionComponent: () => [...expressionConditionRows(), ...ruleConditionRows()],
      SFObjectMappingComponent: mappingRows,
      SFLinkedProcess: linkedProcessRows,
      SFSourceUpdate: sourceUpdateRows,
      SFBusinessRule: ruleRows,
      SFProcessBusinessRule: ({ crm }) => named(crm, "error_msg", processRuleRows()),
      SFNamedSearch: searchRows,
      SFNamedSearchComponent: searchFieldRows,
      SFNamedSearchCriteria: ({ crm }) => named(crm, "name", searchFilterRows()),
      SFWizard: ({ crm }) => named(crm, "wizard_name", wizardRows()),
      SFWizardComponent: ({ crm }) => named(crm, "action_name", stepRows()),
      CustomActionParams: stepParameterRows,
      SFDocTemplate: documentRows,
      SFDocTemplateDetail: documentDetailRows,
      SFQuestionBank: ({ crm }) => named(crm, "Question", questionRows()),
      // Gets the lookup itself, unlike the questions above, whose single text column `named` can
      // replace.
      SFQBResponseSet: ({ crm }) => answerRows(wordsFor(crm)),
    },
    objects: ["ZAVAZ__Tarvonel_Processes__c", "ZAVAZ__Tarvonel_Config_Data__c", "User", "Document", "Attachment"],
  },
  SETTINGS: {
    tables: {
      // The switches are read at each request, so a change shows in the next download.
      MobileDeviceSettings: ({ state }) => settingRows(state.switches),
      MobileDeviceTags: ({ crm }) => textRows(String(crm.user["LanguageLocaleKey"])),
    },
    objects: [],
  },
  RECORD_TYPES: { tables: {}, objects: ["RecordType"] },
  PRICE_METADATA: {
    tables: {},
    objects: ["ZAVAZ__Code_Snippet__c", "ZAVAZ__Code_Snippet_Manifest__c", "Pricebook2", "ZAVAZ__Service_Pricebook__c"],
  },
};

/** The same rows, with the texts of this column in the technician's language. */
function named<Name extends string, Named extends { [Column in Name]?: string }>(
  crm: Crm,
  column: Name,
  rows: Named[],
) {
  // Made once for all rows, since the language depends on the CRM's user and not on the row.
  const inWords = wordsFor(crm);
  // The translated column has to come after the spread, or the original text would win. The rows
  // that came in stay unchanged, and a missing text is looked up as an empty one.
  return rows.map((row) => ({ ...row, [column]: inWords(row[column] ?? "") }));
}
