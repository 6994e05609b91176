/** Pages that create records, either from scratch or from an existing record and its lines. */

import { executeObjectMapping } from "../../utils/data/mapping/object-mapping.ts";
import { newIdFor } from "../../utils/data/writing/local-ids.ts";
import { getIdForTable } from "../../utils/meta-data/object-maps.ts";
import { mayMake } from "../../utils/meta-data/rights.ts";
import { FieldSet } from "../../utils/records/field-set.ts";
import { OfflineRecord } from "../../utils/records/record.ts";
import { allIdsOf } from "../../utils/sync-data/open-records.ts";
import { setParent } from "../lines/parent-of-line.ts";
import { logger } from "../logger.ts";
import type { ProcessComponent } from "../process-components.ts";
import { sortingOf } from "./line-order.ts";
import { LineReader, qualifying } from "./line-reader.ts";
import { type LineSection, type PageRecords, type PageRequest, sectionsOf } from "./page-records.ts";
import { completeHeader, readHeader, setMissingOwner, showRecord } from "./stored-records.ts";

export async function createRecord(request: PageRequest): Promise<PageRecords> {
  const header = await newHeader(request);
  await completeHeader(request, header);
  return { header, sections: sectionsOf(request).map((component) => ({ component, lines: [] })) };
}

/** Creates a record with lines from another record, such as a follow-up order. */
export async function createFromSource(request: PageRequest): Promise<PageRecords> {
  const { recordId = "" } = request.question;
  const source = await readHeader(request, recordId);
  const header = await newHeader(request);
  header["sourceRecordId"] = source["Id"];
  await copyFields(request, source, header);
  return { header, sections: await linesFromSource(request, source, header), source };
}

/** Creates lines for an existing record. The page doesn't show the record's other lines. */
export async function addLinesFromSource(request: PageRequest): Promise<PageRecords> {
  const { recordId = "", targetId = recordId, refreshData } = request.question;
  const header = await readHeader(request, targetId);
  if (!refreshData) await completeHeader(request, header);
  return { header, sections: await linesFromSource(request, header, header) };
}

/**
 * Reads the saved records of a page that creates lines from other lines. The page shows the lines that it has saved
 * even if they don't meet its sections' conditions, which are there to select the sources. The page of a new record
 * also shows lines that others have added to it since.
 */
export async function continueFromSource(request: PageRequest): Promise<PageRecords> {
  const { question, process } = request;
  const idsIn = (alias: string) => [question.savedLines, question.editedLines].flatMap((lines) => lines?.[alias] ?? []);
  const own = Object.fromEntries(sectionsOf(request).map(({ layout_id }) => [layout_id, idsIn(layout_id)]));
  const { header, sections } = await showRecord({ ...request, question: { ...question, editedLines: own } });
  const isAmong = (ids: string[], { Id }: OfflineRecord) => allIdsOf(String(Id)).some((id) => ids.includes(id));
  const all = Object.values(own).flat();
  const isAdded = (line: OfflineRecord) => process.process_type === "SOURCE TO TARGET ALL" && !isAmong(all, line);
  for (const section of sections) {
    section.lines = section.lines.filter((line) => isAmong(own[section.component.layout_id]!, line) || isAdded(line));
  }
  return { header, sections };
}

/** Continues a checklist that was started earlier, with the current values of the record that it is about. */
export async function continueChecklist(request: PageRequest): Promise<PageRecords> {
  const { recordId = "", targetId = "" } = request.question;
  const [header, source] = await Promise.all([readHeader(request, targetId), readHeader(request, recordId)]);
  await copyFields(request, source, header);
  return { header, sections: [], source };
}

async function newHeader({ process }: PageRequest): Promise<OfflineRecord> {
  const table = process.target_object_name;
  await FieldSet.getFieldSet(table);
  const header = new OfflineRecord({ Id: newIdFor(table), __new: true }, table);
  setMissingOwner(header);
  return header;
}

/** If there is a source, the object mapping also contains the fixed values. */
async function copyFields({ process }: PageRequest, source: OfflineRecord, target: OfflineRecord): Promise<void> {
  await executeObjectMapping({
    targetData: { sobjectinfo: target },
    sourceData: source,
    objectMappingId: process.object_mapping_id,
  });
}

/** Creates each section's lines from one kind of the source's lines: the first section's from the first kind, and so on. */
function linesFromSource(request: PageRequest, source: OfflineRecord, header: OfflineRecord): Promise<LineSection[]> {
  const { components } = request;
  const reader = new LineReader(String(source["Id"]));
  const sourceObject = components.find(({ component_type }) => component_type === "SOURCE")?.target_object_name;
  const sourceChildren = components.filter(({ component_type }) => component_type === "SOURCECHILD");
  return Promise.all(
    sectionsOf(request).map(async (component, index) => {
      const child = sourceChildren[index];
      if (!child || !component.object_mapping_id) return { component, lines: [] };
      const { expression_id: expressionId, target_object_name: table } = component;
      // the technician may not see such lines, or may not create them
      if (!getIdForTable(table) || !(await mayMake(table))) return { component, lines: [] };
      const sources =
        child.target_object_name === sourceObject
          ? await qualifying([source], (record) => record, expressionId)
          : await reader.read(child, { sorting: sortingOf(component), expressionId }).catch((reason) => {
              logger().error(`ERROR: Failed to load source child: ${reason}`);
              throw reason;
            });
      return { component, lines: await copyLines(component, sources, header), sources };
    }),
  );
}

async function copyLines(
  { target_object_name: table, object_mapping_id: objectMappingId, parent_column }: ProcessComponent,
  sources: OfflineRecord[],
  header: OfflineRecord,
): Promise<OfflineRecord[]> {
  await FieldSet.getFieldSet(table);
  const lines = sources.map(({ Id: sourceRecordId }) => new OfflineRecord({ sourceRecordId }, table));
  await executeObjectMapping({
    targetData: lines.map((sobjectinfo, index) => ({ sobjectinfo, sourceData: sources[index] })),
    headSourceData: header,
    objectMappingId,
  });
  for (const line of lines) setParent(line, parent_column, header);
  return lines;
}
