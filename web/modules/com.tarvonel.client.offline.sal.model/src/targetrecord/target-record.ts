/*
 * Turns an open transaction and its page layout into a SaveRequest with one header record and a
 * list of line sections. The process type decides which ids the header gets, while a line brings
 * its own. A layout id ties each section together: it is the key of the lines in the header's
 * details, and finds their layout, their parent field and their deleted lines. The class stores no
 * result, so every call builds its answer from the data as it is then.
 */
import { BaseObject } from "#lib/api";
import { KLOR, packageField } from "#lib/utils";
import type { EventContext } from "../dpxdeliveryoperations/requests.ts";
import type { DPXDeliveryData } from "../impl/delivery-data.ts";
import type { TransactionRecord } from "../impl/page-data.ts";
import { pairsOf } from "./pairs.ts";
import type { DetailSection, SavedRecord, SaveRequest } from "./save-request.ts";

/** The parts of a transaction's page layout that tell what its records are. */
export interface PageLayout {
  page: {
    header: { hdrLayoutId: string; headerLayout: object };
    details: DetailLayout[];
  };
  response: {
    dpxProcessType: string;
    /** The field that points to the header, by the layout id of the lines. */
    stringMap: { key: string; value: string }[];
  };
}

export interface DetailLayout {
  dtlLayoutId: string;
  DetailLayout: object;
}

/** Writes the records of an open transaction as lists of fields, for code snippets and web services. */
export class DPXTargetRecord extends BaseObject {
  constructor(
    private readonly data: DPXDeliveryData,
    private readonly layout: PageLayout,
    private readonly context: EventContext,
  ) {
    super();
  }

  getRequest(): SaveRequest {
    const { dpxProcessId, processId, eventType } = this.context;
    // the ids come first, as in lines: SOAP services expect the elements of a type in one order
    const header: SavedRecord = { ...this.#headerIds(), ...this.getHeaderRecords()[0]! };
    const { targetRecordId: value, targetRecordAsKeyValue: pairs } = header;
    // The pair goes into the list that the header already holds, so it reaches the request too.
    // While there is no target record yet, no Id pair is added.
    if (value && this.getProcessType() === "SOURCE TO TARGET ALL") pairs.push({ key: "Id", value });
    return {
      dpxProcessId: dpxProcessId ?? processId,
      eventType,
      headerRecord: { objName: this.getParentObjectName(), pageLayoutId: this.getHeaderLayoutId(), records: [header] },
      detailRecords: this.getDetailRecords(),
    };
  }

  getParentObjectName(): string {
    return objectNameIn(this.layout.page.header.headerLayout);
  }

  getHeaderLayoutId(): string {
    return this.layout.page.header.hdrLayoutId;
  }

  getProcessType(): string {
    return this.layout.response.dpxProcessType;
  }

  getHeaderRecords(): SavedRecord[] {
    return [{ targetRecordAsKeyValue: pairsOf(this.#header) }];
  }

  /** The line sections that the page has, in its order. */
  getDetailRecords(): DetailSection[] {
    // Lines whose alias has no layout on the page are left out. Sections with the same sequence
    // keep the order they have in the details, because the sort is stable.
    return Object.entries(this.#header.details ?? {})
      .map(([alias, { lines }]) => ({ lines, layout: this.getDetailMetadata(alias) }))
      .filter((section): section is { lines: TransactionRecord[]; layout: DetailLayout } => section.layout !== null)
      .sort((a, b) => sequenceOf(a.layout) - sequenceOf(b.layout))
      .map(({ lines, layout }) => ({
        aliasName: layout.dtlLayoutId,
        pageLayoutId: layout.dtlLayoutId,
        objName: objectNameIn(layout.DetailLayout),
        parentColumnName: this.getDetailParentColumnName(layout),
        deleteRecID: this.getDetailDeletedRecords(layout.dtlLayoutId),
        records: lines.map(savedLine),
      }));
  }

  getDetailDeletedRecords(alias: string): string[] {
    return this.data
      .getDeletedRecords()
      .filter((deleted) => deleted.alias === alias)
      .map(({ id }) => id);
  }

  getDetailMetadata(alias: string): DetailLayout | null {
    return this.layout.page.details.find(({ dtlLayoutId }) => dtlLayoutId === alias) ?? null;
  }

  /**
   * With the entry { key: "L1", value: "Parent__c" }, the layout L1 gives "Parent__c". A layout
   * without an entry gives null, and the PROCESSTYPE entry is never taken for a field.
   */
  getDetailParentColumnName({ dtlLayoutId }: DetailLayout): string | null {
    const { stringMap } = this.layout.response;
    return stringMap.find(({ key }) => key !== "PROCESSTYPE" && key === dtlLayoutId)?.value ?? null;
  }

  get #header(): TransactionRecord {
    return this.data.getRawData().dpxData!;
  }

  #headerIds(): Omit<SavedRecord, "targetRecordAsKeyValue"> {
    const [targetRecordId, sourceRecordId] = [this.data.getTargetRecordId(), this.data.getSourceRecordId()];
    switch (this.getProcessType()) {
      case "STANDALONE EDIT":
      case "STANDALONE CREATE":
        return { targetRecordId };
      case "SOURCE TO TARGET ALL":
        return { targetRecordId: targetRecordId || undefined, sourceRecordId };
      case "SOURCE TO TARGET CHILD":
        // The lines' header is the source as well: for the target id T1, both ids are T1, and the
        // transaction's own source id is not used.
        return { targetRecordId, sourceRecordId: targetRecordId };
      case "CHECKLIST":
        return { sourceRecordId };
      default:
        return {};
    }
  }
}

/**
 * An id that is missing or empty leaves its key out altogether. A new line with only the
 * sourceRecordID S1 becomes { sourceRecordId: "S1", targetRecordAsKeyValue: [...] }.
 */
function savedLine(line: TransactionRecord): SavedRecord {
  return {
    ...(line.Id && { targetRecordId: line.Id }),
    ...(line.sourceRecordID && { sourceRecordId: line.sourceRecordID }),
    targetRecordAsKeyValue: pairsOf(line),
  };
}

function objectNameIn(layout: object): string {
  return packageField(layout, "Object_Name__c")!;
}

function sequenceOf({ DetailLayout }: DetailLayout): number {
  // Compared as numbers, section 10 comes after section 9; as text it would come before it.
  return Number(packageField(DetailLayout, "Sequence__c"));
}

// snippets and web services know this class by different names
for (const name of ["offline.sal.model.dpxdelivery.targetrecord.impl", "dpxdelivery.operationutils"]) {
  KLOR.Package(`com.tarvonel.client.${name}`).Class("DPXTargetRecord", DPXTargetRecord);
}
