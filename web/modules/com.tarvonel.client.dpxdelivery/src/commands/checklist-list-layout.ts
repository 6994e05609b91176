import { KLOR, packageFields, packageName } from "#lib/utils";
import type { PageLayoutDocument } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import { translatePageWords } from "#toolkit/core/texts";

/** The application's configuration may name another help page with this parameter. */
const HELP_PARAMETER = "klor-dpx-checklist-help-url";
const HELP_URL = "https://docs.tarvonel.example/TarvonelHelp/Summer14/en_us/klor_redirector.htm?uid=DPX01_16";

/** The layout of the page that lists a record's checklists: one section with the list. No process is configured for it. */
export function checklistListLayout(): PageLayoutDocument {
  const processTitle = translatePageWords("Checklists");
  const headerLayout = {
    Id: "xxx", // no layout of the office has this id, by which other modules may know the page
    ...packageFields({
      Object_Name__c: packageName("Checklist__c"),
      Page_Layout_ID__c: "Checklist",
      Name__c: "Default Checklist Layout",
      Help_URL__c: KLOR.getClient().getApplicationParameter<string>(HELP_PARAMETER) ?? HELP_URL,
    }),
  };
  const section = packageFields({ Title__c: "List", Sequence__c: 1, No_Of_Columns__c: 1, Detail_Type__c: "Section" });
  const list = {
    Id: "LIST_SECTION_FIELD_ID", // the name of the field in which the page's data have the checklists
    ...packageFields({ DataType__c: "reference", Detail_Type__c: "List", Sequence__c: 1 }),
  };
  return {
    response: {
      dpxProcessType: "CHECKLIST LIST",
      stringMap: [{ key: "PROCESSTYPE", value: "CHECKLIST LIST", value1: null, fieldsToNull: null }],
    },
    processTitle,
    page: {
      processTitle,
      header: {
        hdrLayoutId: headerLayout.Id,
        headerLayout,
        pageEvents: [],
        buttons: [],
        sections: [{ sectionDetail: section, fields: [{ fieldDetail: list, fieldEvents: [] }] }],
      },
      details: [],
      businessRules: [],
    },
  };
}
