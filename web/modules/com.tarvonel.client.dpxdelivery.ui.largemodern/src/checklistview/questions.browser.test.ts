/*
 * Browser tests of a checklist page in which two sections ask the same questions. `showChecklist`
 * builds the layout, initializes the model, puts the view on the viewport and only then hands the
 * saved answers to the data model. The tests find the editors by `#field_` and the question's ID,
 * which gives one editor for each section. They check the way from an editor to the stored answer
 * and back, the check of a stored number, and the focus on a laptop.
 */
import { afterEach, expect, it } from "vitest";
import { KLOR } from "#lib/utils";
import { DPXChecklistPageMetaModel } from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import type { FieldEditor } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/fields/field-taps";
import { AnsweredEngine } from "#modules/com.tarvonel.client.dpxdelivery/src/testing/answered-engine";
import { loadModules } from "#modules/com.tarvonel.client.dpxdelivery/src/testing/modules";
import { DPXDeliveryData } from "#modules/com.tarvonel.client.offline.sal.model/src/impl";
import { clearScreen, prepareToolkit } from "#modules/com.tarvonel.client.ui.components.modern/src/testing/page";
import { type TextField, viewport } from "#toolkit/toolkit";
import "../api.ts";
import { CheckListEditView } from "./checklist-edit-view.ts";
import { CheckListSections } from "./checklist-sections.ts";
import { DPXQuestion } from "./question.ts";

afterEach(clearScreen);

/**
 * `entered` is what an editor takes and gives back. `stored` is the answer that the model returns
 * for it, and also what `showChecklist` accepts as a saved answer.
 */
interface Question {
  type: string;
  entered: unknown;
  stored: unknown;
}

/**
 * The values are chosen to break careless conversion. "Oil, 5 l" has a comma inside one choice,
 * while choices are joined with semicolons. The text of Q5 has quotes and a semicolon but must
 * stay one text, and the 0 of Q6 must not pass for an empty answer. At 23:30 a shift of the time
 * zone by half an hour could already change the day.
 */
const QUESTIONS: Record<string, Question> = {
  Q1: { type: "Checkbox", entered: ["Hose", "Oil, 5 l"], stored: "Hose;Oil, 5 l" },
  Q2: { type: "Radio Button", entered: "Filter", stored: { fieldvalue: { key: "Filter", value: "Filter" } } },
  Q3: { type: "Picklist", entered: "Filter", stored: "Filter" },
  Q4: { type: "Multi-Select Picklist", entered: ["Hose", "Oil, 5 l"], stored: "Hose;Oil, 5 l" },
  Q5: { type: "Text", entered: '"a;b"', stored: '"a;b"' },
  Q6: { type: "Number", entered: 0, stored: 0 },
  Q7: { type: "Date", entered: "2026-03-02", stored: "2026-03-02" },
  Q8: { type: "DateTime", entered: "2026-03-02 23:30:00", stored: "2026-03-02 23:30:00" },
};

/** Shows two sections with the same questions. Each also has a question that the office has deleted. */
async function showChecklist(answers: object) {
  KLOR.getLoggingService().setTargetSettings({});
  loadModules();
  prepareToolkit();
  // The names of the layout's fields and of the record's JSON field below carry this as their
  // prefix.
  KLOR.OrgNamespace = "ZAVAZ";
  // Each question gets the same choices and the same precision, whatever its type. The choices are
  // numbered by their position, so "Hose" is 0 and "Oil, 5 l" is 2.
  const infoOf = (questionID: string) => ({
    question: { questionID, question: "What?", responseType: QUESTIONS[questionID]!.type, precision: 3 },
    questionResponses: ["Hose", "Filter", "Oil, 5 l"].map((response, sequence) => ({ response, sequence })),
  });
  // The fields all share this Id, so only the question ID inside the JSON tells them apart.
  const place = { Id: "F", ZAVAZ__DataType__c: "reference", ZAVAZ__Detail_Type__c: "Question" };
  // The `null` at the end stands for the deleted question: a field whose question info is gone.
  // Each section thus has nine fields, of which eight can be shown.
  const fields = [...Object.keys(QUESTIONS).map((id) => JSON.stringify(infoOf(id))), null].map((info) => ({
    fieldDetail: { ...place, ZAVAZ__QuestionInfoJSON__c: info },
    fieldEvents: [],
  }));
  const header = {
    hdrLayoutId: "HL",
    headerLayout: { Id: "HL", ZAVAZ__Object_Name__c: "ZAVAZ__Checklist__c" },
    pageEvents: [],
    buttons: [],
    sections: ["S1", "S2"].map((Id) => ({ sectionDetail: { Id }, fields })),
  };
  const response = { dpxProcessType: "CHECKLIST" as const, stringMap: [] };
  const layout = { response, processTitle: "Safety", page: { header, details: [] } };
  const engine = new AnsweredEngine();
  const model = new DPXChecklistPageMetaModel(layout, {}, engine);
  await model.initialize();
  const view = CheckListEditView.create({ deliveryEngine: engine });
  view.pageModel = model;
  const page = CheckListSections.create({ model, view });
  view.add(page);
  viewport().add(view);
  // All answers travel as one JSON text in a single field of the record. An empty object means
  // that nothing has been answered yet.
  const data = new DPXDeliveryData({
    pageDataSet: { sobjectinfo: { ZAVAZ__ChecklistJSON__c: JSON.stringify(answers) } },
  });
  // The editors already exist at this point, so the answers reach them through the data model and
  // not through their creation.
  model.getDataModel().setData(data, true);
  return { model, page, data };
}

it("keeps one answer to a question that two sections ask, and leaves out a question that was deleted", async () => {
  const { model, page, data } = await showChecklist({});
  const questions = Object.entries(QUESTIONS);
  // Two sections with eight questions make 16. The deleted question would raise this to 18 if it
  // were drawn.
  expect(page.element.querySelectorAll(".dpx-question")).toHaveLength(2 * questions.length);
  for (const [id, { entered }] of questions) {
    const [first, second] = page.query<FieldEditor>(`#field_${id}`);
    // The value is set in the second section and read in the first, which works only if both
    // editors share one answer.
    second!.setValue(entered);
    expect(first!.getValue()).toEqual(entered);
  }
  // This has to come before the answers are collected, because they are taken from the raw values
  // of `data` and not from the editors.
  model.getDataModel().readBindings();
  const answers = model.getQuestionData(data.getRawValues());
  expect(answers).toEqual(Object.fromEntries(questions.map(([id, { stored }]) => [id, stored])));

  // The first page has to go before the answers are shown in a new one, which uses the same field
  // IDs.
  clearScreen();
  const later = await showChecklist(answers);
  // Merely showing saved answers must not count as input, even where the stored form differs from
  // the editor's, such as "Hose;Oil, 5 l" for a list of two choices.
  expect(later.model.getDataModel().hasUnsavedInput()).toBe(false);
  for (const [id, { entered }] of questions) {
    const shown = later.page.query<FieldEditor>(`#field_${id}`).map((editor) => editor.getValue());
    expect(shown).toEqual([entered, entered]);
  }
});

it("says what is wrong with a number that was typed on an earlier day", async () => {
  const { page, model } = await showChecklist({ Q6: 1013 });
  // 1013 has four digits before the point, but the precision of the question allows three. The
  // message comes twice, since the editors of both sections are checked.
  const { errors } = model.getDataModel().readBindings(true);
  expect(page.down<TextField>("#field_Q6")!.__input.value).toBe("1013.00");
  expect(errors.map(({ message }) => message)).toEqual(Array(2).fill("What? - at most 3 digits before the point"));
});

it("leads a laptop's keyboard to the question that is wrong, whatever kind of answer it wants", async () => {
  const { page } = await showChecklist({});
  KLOR.getClient().addApplicationParameter("client-type", "laptop");
  for (const id of Object.keys(QUESTIONS)) {
    // Index 1 is the editor in the second section, S2.
    const editor = page.query<FieldEditor>(`#field_${id}`)[1]!;
    const question = editor.up(DPXQuestion)!;
    question.__reveal(editor);
    // The focus may arrive later, hence the poll. It may land on different elements for different
    // kinds of editors, so anything inside the question counts.
    await expect.poll(() => question.element.contains(document.activeElement)).toBe(true);
  }
});
