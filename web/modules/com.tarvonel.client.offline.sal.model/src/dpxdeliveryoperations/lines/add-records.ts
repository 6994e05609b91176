import { KLOR } from "#lib/utils";
import { wrap } from "#modules/com.tarvonel.client.data/src/impl";
import { type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import type { PageDataSet } from "../../impl/page-data.ts";
import { executeObjectMapping } from "../../utils/data/mapping/object-mapping.ts";
import { getAllReferences } from "../../utils/data/reading/references.ts";
import { newIdFor } from "../../utils/data/writing/local-ids.ts";
import { FieldSet } from "../../utils/records/field-set.ts";
import { OfflineRecord } from "../../utils/records/record.ts";
import { getTransaction } from "../process-components.ts";
import { getRecordTemplate } from "./record-templates.ts";

type Question = Ask<"DPXDELIVERY.ADD_RECORDS">;

/** Adds lines to an open transaction: an empty one, or one for each record that was chosen in a lookup. */
export class AddRecords extends Operation<"DPXDELIVERY.ADD_RECORDS"> {
  protected override async perform(question: Question): Promise<PageDataSet[]> {
    const { alias, data } = question;
    const line = await firstLine(question);
    const lines = (question.multiAddFieldRecordIds?.length ? chosenLines(question, line) : [newLine(line)]).map(
      (sobjectinfo) => ({ sobjectinfo, bubbleInfo: [] }),
    );
    await new Promise<void>((proceed) => {
      data.addNewDetailRecords(lines, alias, proceed);
      if (!data.isBound("DETAIL_RECORDS_ADDED")) proceed(); // the page is gone and won't complete the lines
    });
    return lines;
  }

  protected override recover(): PageDataSet[] {
    return [];
  }
}

/**
 * Creates a line with the values of the section's template and of its value mapping. The page adds what only the page
 * knows, such as values from the header that is being edited.
 */
async function firstLine({ processId = "", alias, objectName }: Question): Promise<OfflineRecord> {
  const { components } = await getTransaction(processId);
  const component = components.find(({ layout_id }) => layout_id === alias);
  if (!component) throw new Error(`The process ${processId} has no lines ${alias}`);
  const { attributes, ...template } = getRecordTemplate(processId, alias) ?? {};
  const [named] = await getAllReferences({ data: [{ ...template, Id: newIdFor(objectName) }] });
  const values = Object.entries(named!).map(([name, value]) => [
    name,
    value === template[name] ? wrap(name, value) : value,
  ]);
  const line = new OfflineRecord(Object.fromEntries(values), objectName);
  await executeObjectMapping({ targetData: { sobjectinfo: line }, valueMappingId: component.value_mapping_id });
  const fields = await FieldSet.getFieldSet(objectName);
  for (const { name } of fields.getFieldsByType("boolean")) line[name] ??= wrap(name, "false");
  return line;
}

/** If the technician cancels the editor of a line marked "__new", the page removes the line. */
function newLine(line: OfflineRecord): OfflineRecord {
  return Object.assign(line, { __new: true });
}

function chosenLines(question: Question, line: OfflineRecord): OfflineRecord[] {
  const { multiAddFieldApiName: fieldapiname = "", multiAddFieldRecordIds = [], multiAddFieldRecordValues } = question;
  return multiAddFieldRecordIds.map((key, index) => {
    const chosen = { fieldvalue: { key, value: multiAddFieldRecordValues?.[index] ?? key }, fieldapiname };
    const values = { ...KLOR.cloneObject(line), Id: newIdFor(line.getTableName()!), [fieldapiname]: chosen };
    return new OfflineRecord(values, line.getTableName());
  });
}

KLOR.Package("com.tarvonel.client.offline.sal.model.dpxdelivery.operations").Class("AddRecords", AddRecords);
