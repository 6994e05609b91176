import { KLOR } from "#lib/utils";
import { type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { DPXDeliveryData } from "../../impl/delivery-data.ts";
import type { RecordData } from "../../utils/data/writing/column-values.ts";
import type { OfflineRecord } from "../../utils/records/record.ts";
import { addOpenRecords, currentIdOf, getOwnerId, setOwnerId } from "../../utils/sync-data/open-records.ts";
import { logger, textOf } from "../logger.ts";
import type { ProcessType } from "../page-layout.ts";
import { getTransaction } from "../process-components.ts";
import { noteFirstStatus } from "../saving/first-status.ts";
import { noteSources } from "../saving/origins.ts";
import { nameCopiedReferences } from "./copied-references.ts";
import {
  addLinesFromSource,
  continueChecklist,
  continueFromSource,
  createFromSource,
  createRecord,
} from "./new-records.ts";
import { pageFrame } from "./page-frame.ts";
import type { PageRecords, PageRequest } from "./page-records.ts";
import { editRecord, showRecord } from "./stored-records.ts";

type Question = Ask<"DPXDELIVERY.GET_PAGEDATA">;

/** How the pages of one type of process get their records. */
interface Way {
  open(request: PageRequest): Promise<PageRecords>;
  /** How a page that creates records reads them again after saving them. From then on, it edits them. */
  continue?: Way["open"];
  /** Whether the page edits existing records, which other pages may want to edit too. */
  isEditing?: true;
}

const ways: Partial<Record<ProcessType, Way>> = {
  "VIEW RECORD": { open: showRecord },
  "STANDALONE EDIT": { open: editRecord, isEditing: true },
  "STANDALONE CREATE": { open: createRecord, continue: showRecord },
  "SOURCE TO TARGET ALL": { open: createFromSource, continue: continueFromSource },
  "SOURCE TO TARGET CHILD": { open: addLinesFromSource, continue: continueFromSource, isEditing: true },
  "CHECKLIST LIST": { open: editRecord, isEditing: true },
  CHECKLIST: {
    open: (request) => (request.question.targetId ? continueChecklist(request) : createFromSource(request)),
    isEditing: true,
  },
};

/**
 * The data sync also asks for page data, to pass it on to web services. It only reads the records, and doesn't keep
 * them open.
 */
const SYNC = "SYNC";

/** Returns the records of a page, stored or new. After a failure, the result has an `error`. */
export class GetPageData extends Operation<"DPXDELIVERY.GET_PAGEDATA"> {
  protected override async perform(question: Question): Promise<DPXDeliveryData> {
    const { processId, requesterId } = question;
    const { process, components, stringMap } = await getTransaction(processId);
    const type = requesterId === SYNC ? "VIEW RECORD" : (process.process_type as ProcessType);
    const way = ways[type];
    if (!way) throw new Error(`Processes of the type ${type} have no page`);

    const goOn = question.targetId ? way.continue : undefined;
    const { header, sections, source } = await (goOn ?? way.open)({ question, process, components });
    if (question.layout) nameCopiedReferences({ header, sections }, question.layout.page);
    const records = [header, ...sections.flatMap(({ lines }) => lines)];
    for (const record of records) takeCurrentIds(record);
    if (requesterId && requesterId !== SYNC) flagOpenRecords(requesterId, Boolean(goOn || way.isEditing), records);
    const data = DPXDeliveryData.create({
      ...pageFrame(),
      response: {
        stringMap: stringMap.filter(({ key }) => sections.some(({ component }) => component.layout_id === key)),
      },
      pageDataSet: { sobjectinfo: header, bubbleInfo: [] },
      detailDataSet: sections.map(({ component, lines }) => ({
        aliasName: component.layout_id,
        pageDataSet: lines.map((sobjectinfo) => ({ sobjectinfo, bubbleInfo: [] })),
      })),
    });
    noteFirstStatus(data, header as RecordData);
    noteSources(data, [source ?? [], ...sections.map(({ sources = [] }) => sources)].flat() as RecordData[]);
    return data;
  }

  protected override recover(reason: unknown, { processId }: Question): DPXDeliveryData {
    logger().error(`The data of ${processId} cannot be loaded: ${reason}`);
    return DPXDeliveryData.create({ ...pageFrame(), error: textOf(reason) });
  }
}

/** A sync may have given records other ids since they were read. */
function takeCurrentIds(record: OfflineRecord): void {
  for (const name of ["Id", "sourceRecordId"]) {
    if (record[name]) record[name] = currentIdOf(String(record[name]));
  }
}

function flagOpenRecords(requesterId: string, isEditing: boolean, records: OfflineRecord[]): void {
  if (!isEditing) {
    if (!getOwnerId()) setOwnerId(requesterId);
    return;
  }
  setOwnerId(requesterId);
  const ids = records.flatMap(({ Id }) => (Id ? String(Id) : []));
  addOpenRecords(requesterId, ids);
}

KLOR.Package("com.tarvonel.client.offline.sal.model.dpxdelivery.operations").Class("GetPageData", GetPageData);
