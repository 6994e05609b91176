/*
 * Runs checklist pages from layout to stored answers, with plain variables in place of real
 * editors. A helper opens a page from a generated layout, ties one entry of an object to each
 * question and shows a record in them. Tests then change entries and call its save function, which
 * reads them back into the record and returns the answers as JSON text. The namespace has to be
 * set first, because field names in layouts, records and rules carry its prefix. The list of
 * checklists is tested both directly and through a page.
 */
import { beforeAll, expect, it } from "vitest";
import "#lib/framework";
import { KLOR } from "#lib/utils";
import { DPXDeliveryData } from "#modules/com.tarvonel.client.offline.sal.model/src/impl";
import { finishedChecklist } from "#org/configuration/finished-checklist";
import { fullId } from "#org/crm/ids";
import { DeliveryEngineImpl } from "../delivery-engine.ts";
import type { DPXPageQuestionField } from "./checklist-fields.ts";
import { DPXChecklistPageMetaModel } from "./checklist-page-meta-model.ts";
import { checklistsToShow } from "./checklist-rows.ts";

beforeAll(() => {
  KLOR.OrgNamespace = "ZAVAZ";
  KLOR.getLoggingService().setTargetSettings({});
});

async function openChecklist(answers?: string, businessRules?: object[], specialProcessType?: "VIEW") {
  const layout = JSON.parse(finishedChecklist(fullId("a2P#8"), 0));
  layout.page.businessRules = businessRules;
  // The page has to replace this null with an empty list before it loops over the fields.
  layout.page.header.sections.push({ sectionDetail: {}, fields: null }); // as other programs write it
  const engine = new DeliveryEngineImpl();
  // This must precede the page's constructor, which reads the mode once to decide whether the page
  // is display-only.
  engine.additionalInfo = { specialProcessType };
  const page = new DPXChecklistPageMetaModel(layout, {}, engine);
  await page.initialize();
  const editors: Record<string, unknown> = {};
  // The questions are known only after initialize, and the bindings must exist before setData,
  // which shows the answers in them.
  for (const { name } of page.getQuestions()) {
    const show = (value: unknown) => {
      editors[name] = value;
    };
    page.getDataModel().createBinding(name, show, () => editors[name]);
  }
  const sobjectinfo = { attributes: { type: "ZAVAZ__Checklist__c" }, Id: "a5C1", ZAVAZ__ChecklistJSON__c: answers };
  const data = new DPXDeliveryData({ pageDataSet: { sobjectinfo } });
  page.getDataModel().setData(data, true);
  // The text has the same form as ChecklistJSON__c, so a test can pass it to openChecklist as
  // stored answers.
  const save = () => {
    page.getDataModel().readBindings();
    return JSON.stringify(page.getQuestionData(data.getRawValues()));
  };
  return { page, data, editors, save };
}

it("opens a checklist with the answers that it was left with", async () => {
  const { editors, save } = await openChecklist();
  const answers = { Q1: "Yes", Q2: "Gloves", Q3: false, Q4: 0, Q5: "2026-12-24", Q6: "", Q7: "a;b", Q8: "" };
  // Changes the object in place, since the bindings read from this very object. Q1 is entered as a
  // pair but comes back as "Yes" alone, while false and 0 must not turn into empty answers.
  Object.assign(editors, answers, { Q1: { key: "Yes", value: "Yes" } });
  expect((await openChecklist(save())).editors).toEqual(answers);
});

it("keeps the answers while a code snippet changes the checklist's own fields", async () => {
  const { data, editors, save } = await openChecklist();
  editors["Q4"] = 4.2;
  // Puts 4.2 into the record first, because the page model restores missing answers from the
  // record it held before.
  save();
  const records = [{ targetRecordAsKeyValue: [{ key: "Id", value: "a5C1" }] }];
  const headerRecord = { objName: "ZAVAZ__Checklist__c", pageLayoutId: "", records };
  data.copyFromTargetRecord({ headerRecord, detailRecords: [] });
  expect(editors["Q4"]).toBe(4.2);
  expect(save()).toContain('"Q4":4.2');
});

// Each first answer passes and each second one breaks the rule. Compared as text, "9" would be
// greater than "10", so 9 passes only if it's compared as a number.
it.each([
  ["Q4", "gt", 10, "Value", [9, 10.5]],
  ["Q5", "lt", "Today", "Constant", ["2999-12-31", "2001-01-01"]],
  ["Q6", "lt", "Now", "Constant", ["2999-12-31 08:00:00", "2001-01-01 08:00:00"]],
])("compares the answer to %s as what it is: %s %s", async (question, operator, operand, kind, answers) => {
  const { page, data, editors, save } = await openChecklist();
  const bizRule = { ZAVAZ__Source_Object_Name__c: "ZAVAZ__Checklist__c", ZAVAZ__Message_Type__c: "Error" };
  const condition = {
    ZAVAZ__Field_Name__c: question,
    ZAVAZ__Operator__c: operator,
    ZAVAZ__Operand__c: String(operand),
    ZAVAZ__Parameter_Type__c: kind,
  };
  const rule = { aliasName: null, sequence: 1, message: "No", ruleInfo: { bizRule, bizRuleDetails: [condition] } };
  page.getRawPageMetaData().page.businessRules = [rule];
  const isWrong = [];
  for (const answer of answers) {
    editors[question] = answer;
    save();
    expect(data.getRawValues()[question]).toBe(answer);
    isWrong.push((await page.rules.checkBusinessRules()).errors.length > 0);
  }
  expect(isWrong).toEqual([false, true]);
});

// Without a mode, formulas replace the stored answers, and 10 / 3 becomes 3.33 because answers
// keep two decimals. With "VIEW" the stored answers stay.
it.each([
  [undefined, ["2026-12-27", 3.33]],
  ["VIEW" as const, ["2026-12-24", 1]],
])("computes answers while they are given, and not when they are read later: %s", async (mode, shown) => {
  const bizRule = { ZAVAZ__Source_Object_Name__c: "ZAVAZ__Checklist__c", ZAVAZ__Rule_Type__c: "Field Update Rule" };
  const formulas = { Q5: '"2026-12-27"', Q4: "$DIVIDE(10,3)" };
  const bizRuleDetails = Object.entries(formulas).map(([ZAVAZ__Field_Name__c, ZAVAZ__Formula__c]) => {
    return { ZAVAZ__Field_Name__c, ZAVAZ__Formula__c };
  });
  const rule = { aliasName: null, sequence: 1, ruleInfo: { bizRule, bizRuleDetails } };
  const { editors } = await openChecklist('{"Q5":"2026-12-24","Q4":1}', [rule], mode);
  expect([editors["Q5"], editors["Q4"]]).toEqual(shown);
});

it("lists each process until it has a checklist, and starts a new one only from a completed one", () => {
  const row = (processName: string, status: string, completionDate?: string) => ({
    processId: processName,
    processName,
    status,
    completionDate,
  });
  // The empty status counts as "In Process", which blocks a new Safety checklist. Retired has no
  // "Qualified" row, so it can't be started again.
  const shown = checklistsToShow([
    row("van", "Completed", "2026-02-02"),
    row("van", "Completed", "2026-02-01"),
    row("van", "Qualified"),
    row("Safety", "Completed"),
    row("Safety", "Qualified"),
    row("Safety", ""),
    row("Retired", "Completed"),
    row("Fresh", "Qualified"),
    row("Odd", "Sent back"),
  ]);
  const columns = shown.map(({ processName, statusLabel, actionLabel, allowNew }) =>
    [processName, statusLabel, actionLabel || "-", allowNew].join(", "),
  );
  expect(columns).toEqual([
    "Fresh, Not Started, -, true",
    "Odd, Sent back, -, false",
    "Retired, Completed, -, false",
    "Safety, In Progress, -, false",
    "Safety, Completed, -, false",
    "van, Completed, Start New, true",
    "van, Completed, Start New, true",
  ]);
  // Rows with equal name and status are sorted by completion date, so the later one moves from
  // first to last.
  expect(shown.at(-1)).toMatchObject({ completionDate: "2026-02-02" });
});

it("shows the checklists of a record, and each question with its own editor", async () => {
  const field = { Id: "LIST_SECTION_FIELD_ID", ZAVAZ__DataType__c: "reference", ZAVAZ__Detail_Type__c: "List" };
  const layout = JSON.parse(finishedChecklist(fullId("a2P#8"), 0));
  layout.page.header.sections.push({ sectionDetail: {}, fields: [{ fieldDetail: field }] });
  const page = new DPXChecklistPageMetaModel(layout, {}, new DeliveryEngineImpl());
  await page.initialize();

  let list: unknown;
  const show = (rows: unknown) => {
    list = rows;
  };
  page.getHeaderMetaModel().getFieldInfo(field.Id)!.createBinding(show);
  const rows = [{ processId: "van", processName: "Van", status: "Qualified" }];
  // This key makes setData prepare the rows for the list instead of reading answers.
  const sobjectinfo = { [field.Id]: { fieldvalue: { key: "templates", value: rows } } };
  page.getDataModel().setData(new DPXDeliveryData({ pageDataSet: { sobjectinfo } }), true);
  expect(list).toMatchObject([{ processName: "Van", statusLabel: "Not Started" }]);

  const question = page.getHeaderMetaModel().getFieldInfo("Q1") as DPXPageQuestionField;
  expect(question.getPicklistValues().length).toBeGreaterThan(1);
  expect([question.isFieldAccessible(), question.readOnly, question.fieldLabel]).toEqual([
    true,
    false,
    page.getQuestions()[0]!.label,
  ]);
});
