import { layoutOf, processRows } from "#org/configuration/processes";
import { answersOf, questionRows } from "#org/configuration/questions";

/** The page of a checklist with its questions, as devices store it beside the answers. */
export function finishedChecklist(processId: string, activeSectionIndex: number): string {
  const process = processRows().find((row) => row.process_id === processId)!;
  const processTitle = process.process_name;
  const { header, details } = layoutOf(process.process_unique_id!);
  for (const { fieldDetail } of header.sections.flatMap(({ fields }) => fields)) {
    const { ZAVAZ__Question__c: question } = fieldDetail as { ZAVAZ__Question__c?: string };
    Object.assign(fieldDetail, { ZAVAZ__QuestionInfoJSON__c: JSON.stringify(questionInfo(question!)) });
  }
  return JSON.stringify({
    response: {
      stringMap: [{ key: "PROCESSTYPE", value: "CHECKLIST", value1: null, fieldsToNull: null }],
      dpxProcessType: "CHECKLIST",
    },
    processTitle,
    lookupDisplayFieldMap: { head: {}, details: {} },
    page: { processTitle, header: { activeSectionIndex, ...header }, details },
  });
}

function questionInfo(id: string) {
  const row = questionRows().find(({ Id }) => Id === id)!;
  const answers = answersOf(row.Response_Set);
  return {
    question: {
      id,
      questionID: id,
      question: row.Question,
      responseType: row.Response_Type,
      responseSet: row.Response_Set,
      responseSetValues: answers,
      length: row.Length,
      precision: row.Precision,
      scale: row.Scale,
      active: true,
    },
    questionResponses: answers.split(";").map((response, sequence) => ({ questionID: id, response, sequence })),
  };
}
