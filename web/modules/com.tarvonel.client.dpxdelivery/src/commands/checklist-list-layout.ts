import { KLOR, packageFields, packageName } from "#lib/utils";
import type { PageLayoutDocument } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import { translatePageWords } from "#toolkit/core/texts";

/** With this parameter the application's configuration names another page that explains checklists. */
const HELP_PARAMETER = "klor-dpx-checklist-help-url";
const HELP_URL = "https://docs.tarvonel.example/TarvonelHelp/Summer14/en_us/klor_redirector.htm?uid=DPX01_16";

/** The page with the checklists of a record, for which no process is configured: one section, and the list in it. */
export function checklistListLayout(): PageLayoutDocument {
  const processTitle = translatePageWords("Checklists");
  const headerLayout = {
    Id: "xxx",
    ...packageFields({
      Object_Name__c: packageName("Checklist__c"),
      Page_Layout_ID__c: "Checklist",
      Name__c: "Default Checklist Layout",
      Help_URL__c: KLOR.getClient().getApplicationParameter<string>(HELP_PARAMETER) ?? HELP_URL,
    }),
  };
  const section = packageFields({ Title__c: "List", Sequence__c: 1, No_Of_Columns__c: 1, Detail_Type__c: "Section" });
  const list = {
    Id: "LIST_SECTION_FIELD_ID", // where the data of the page have the checklists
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
