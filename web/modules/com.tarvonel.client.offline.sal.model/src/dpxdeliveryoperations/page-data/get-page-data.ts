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

/** How the page of each type of process gets its records. */
const ways: Partial<Record<ProcessType, (request: PageRequest) => Promise<PageRecords>>> = {
  "VIEW RECORD": showRecord,
  "STANDALONE EDIT": editRecord,
  "CHECKLIST LIST": editRecord,
  "STANDALONE CREATE": createRecord,
  "SOURCE TO TARGET ALL": createFromSource,
  "SOURCE TO TARGET CHILD": addLinesFromSource,
  CHECKLIST: (request) => (request.question.targetId ? continueChecklist(request) : createFromSource(request)),
};

/** How pages that make records get them again, once they are saved. */
const waysBack: typeof ways = {
  "STANDALONE CREATE": showRecord,
  "SOURCE TO TARGET ALL": continueFromSource,
  "SOURCE TO TARGET CHILD": continueFromSource,
};

/** Pages whose records nobody edits, or nobody else can have yet. */
const KEEPS_NOTHING_OPEN: ProcessType[] = ["VIEW RECORD", "STANDALONE CREATE", "SOURCE TO TARGET ALL"];

/** The data sync asks as well, for what it tells web services. It only looks at records, and holds none open. */
const SYNC = "SYNC";

/** Answers the records of a page, stored or new. What goes wrong is an error in the answer. */
export class GetPageData extends Operation<"DPXDELIVERY.GET_PAGEDATA"> {
  protected override async perform(question: Question): Promise<DPXDeliveryData> {
    const { processId, requesterId } = question;
    const { process, components, stringMap } = await getTransaction(processId);
    const type = requesterId === SYNC ? "VIEW RECORD" : (process.process_type as ProcessType);
    const isMade = Boolean(question.targetId) && type in waysBack;
    const way = (isMade ? waysBack : ways)[type];
    if (!way) throw new Error(`Processes of the type ${type} have no page`);

    const { header, sections, source } = await way({ question, process, components });
    if (question.layout) nameCopiedReferences({ header, sections }, question.layout.page);
    const records = [header, ...sections.flatMap(({ lines }) => lines)];
    for (const record of records) takeCurrentIds(record);
    if (requesterId && requesterId !== SYNC) flagOpenRecords(requesterId, isMade ? "STANDALONE EDIT" : type, records);
    const data = new DPXDeliveryData({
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
    return new DPXDeliveryData({ ...pageFrame(), error: textOf(reason) });
  }
}

/** A sync may have given records other ids since they were read. */
function takeCurrentIds(record: OfflineRecord): void {
  for (const name of ["Id", "sourceRecordId"]) {
    if (record[name]) record[name] = currentIdOf(String(record[name]));
  }
}

function flagOpenRecords(requesterId: string, type: ProcessType, records: OfflineRecord[]): void {
  if (KEEPS_NOTHING_OPEN.includes(type)) {
    if (!getOwnerId()) setOwnerId(requesterId);
    return;
  }
  setOwnerId(requesterId);
  const ids = records.flatMap(({ Id }) => (Id ? String(Id) : []));
  addOpenRecords(requesterId, ids);
}

KLOR.Package("com.tarvonel.client.offline.sal.model.dpxdelivery.operations").Class("GetPageData", GetPageData);
