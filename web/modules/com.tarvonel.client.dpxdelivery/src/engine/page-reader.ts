import { KLOR, packageField } from "#lib/utils";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import type { PageLayoutDocument } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import { takeNews } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/page-data/take-news";
import type { DPXDeliveryData } from "#modules/com.tarvonel.client.offline.sal.model/src/impl";
import type { DeliveryEngineImpl } from "./delivery-engine.ts";
import { objectNameIn } from "./layout-fields.ts";
import type { DPXPageMetaModel } from "./page-meta-model.ts";
import { editedLinesIn, type UnsavedInput } from "./unsaved-input.ts";

/** Process types that change an existing record. */
const CHANGING = ["STANDALONE EDIT", "SOURCE TO TARGET CHILD"];

/** Reads the records of an open page, and later the changes that others make to them. */
export class PageReader {
  /** Others may have changed the records since they were read. */
  isOutdated = false;
  /** The latest run that takes over others' changes. Each run waits for the previous one. */
  #catchingUp = Promise.resolve();

  constructor(
    private readonly engine: DeliveryEngineImpl,
    readonly page: DPXPageMetaModel,
    /** What was typed on the page before a power cut. Cleared once the page has its records. */
    public earlierInput?: UnsavedInput,
  ) {}

  read(): PromiseLike<DPXDeliveryData> {
    const { earlierInput } = this;
    this.isOutdated = false;
    return this.#request(Boolean(earlierInput), earlierInput && editedLinesIn(earlierInput));
  }

  /** Takes over what others have changed since the records were read. What was changed on the page stays. */
  catchUp(): Promise<void> {
    const isSyncing = KLOR.getClient().getServiceInstance("com.tarvonel.client.syncmanager")?.getIsRunning();
    if ((this.isOutdated || isSyncing) && this.#hasStoredRecord) {
      this.isOutdated = false;
      this.#catchingUp = this.#catchingUp.then(() => this.#takeNews());
    }
    return this.#catchingUp;
  }

  /** After a save, a page that creates a record continues with the stored one. */
  get #hasStoredRecord(): boolean {
    const type = this.page.getProcessType();
    return CHANGING.includes(type) || (type !== "CHECKLIST" && this.engine.additionalInfo.savedId !== undefined);
  }

  async #takeNews(): Promise<void> {
    const { page } = this;
    try {
      const stored = await this.#request(true);
      if (isFailure(stored.getError())) throw stored.getError();
      await takeNews(page.getDataModel().getData()!, stored, page.rules.computedFields);
      page.getDataModel().executeBinding(true);
    } catch (reason) {
      KLOR.getLoggingService().getLogger("DPX-DEL-ENGINE-IMPL").error(reason); // the page is saved with what it has
    }
  }

  /**
   * `isFilled` means that the process has already filled the record's fields. They must not be filled again, since the
   * technician may have corrected them.
   */
  #request(isFilled: boolean, editedLines?: Record<string, string[]>): PromiseLike<DPXDeliveryData> {
    const { engine, page } = this;
    const { savedId, savedLines, targetId, qualify } = engine.additionalInfo;
    const type = page.getProcessType();
    const isChecklist = type === "CHECKLIST";
    const layout = page.getRawPageMetaData();
    return request(engine, type === "CHECKLIST LIST" ? "DPXDELIVERY.GET_TEMPLATEDATA" : "DPXDELIVERY.GET_PAGEDATA", {
      recordId: isChecklist ? engine.getSourceRecordId() : engine.recordId,
      targetId: savedId ?? (isChecklist ? targetId : undefined),
      processId: engine.processId,
      qualify: !(isChecklist && qualify === false),
      refreshData: isFilled || savedId !== undefined,
      editedLines,
      savedLines,
      objectNameMap: objectNamesOf(layout),
      lookupDisplayFieldMap: layout.lookupDisplayFieldMap,
      layout,
      requesterId: engine.holdsRecords ? engine.getRootContainerId() : undefined,
    });
  }
}

/** Object names by part of the page: "header", or a line section's id. */
export function objectNamesOf({ page }: PageLayoutDocument): Record<string, string> {
  const sections = page.details.map(({ DetailLayout }) => [DetailLayout.Id, objectNameIn(DetailLayout)]);
  return Object.fromEntries([["header", packageField(page.header.headerLayout, "Object_Name__c")], ...sections]);
}

export function isFailure(error: unknown): boolean {
  return typeof error === "object" && error ? error instanceof Error || Object.keys(error).length > 0 : Boolean(error);
}
