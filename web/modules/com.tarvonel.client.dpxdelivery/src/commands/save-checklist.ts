import type { Responds } from "#lib/api";
import { DatetimeUtil } from "#lib/datetimeutils";
import { KLOR, packageName } from "#lib/utils";
import { unwrap } from "#modules/com.tarvonel.client.data/src/impl";
import type { SaveState } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import type { DPXChecklistPageMetaModel } from "../engine/checklists/checklist-page-meta-model.ts";
import { type PageSave, SaveTargetRecord } from "./save-target-record.ts";

declare module "#modules/com.tarvonel.client.mvc/src/api" {
  interface Requests {
    "DPXDELIVERY.SAVE_CHECKLISTRECORD": { ask: PageSave; answer: SaveState };
  }
}

/** Saves a checklist, which may be half answered. Its layout is stored with it, so that it opens again as it was. */
export class SaveChecklistTargetRecord extends SaveTargetRecord {
  protected override takeInput(save: PageSave, responder: Responds<SaveState>): boolean {
    if (!save.additionalInfo.toModelOnly) return super.takeInput(save, responder);
    save.deliveryEngine.saveToModel(false);
    return true;
  }

  /** Writes all answers into one text. They also stay in the record one by one, since the page needs them if the save fails. */
  protected override complete(save: PageSave): void {
    const { eventType = "", activeSectionIndex, sfProcessId } = save.additionalInfo;
    const page = save.deliveryEngine.getPageMetaData() as DPXChecklistPageMetaModel;
    const isSubmitted = ["submit", "validated save"].includes(eventType);
    const record = save.data.getRawValues();
    const layout = page.getRawPageMetaData();
    layout.page.header.activeSectionIndex = isSubmitted ? 0 : activeSectionIndex;

    record[packageName("ChecklistMetaJSON__c")] = JSON.stringify(layout);
    record[packageName("ChecklistJSON__c")] = JSON.stringify(page.getQuestionData(record));
    if (!unwrap(record[packageName("What_Id__c")])) record[packageName("What_Id__c")] = save.sourceRecordId;
    record[packageName("ChecklistProcessID__c")] = sfProcessId;
    record[packageName("Status__c")] = isSubmitted ? "Completed" : "In Process";
    // a failed submit may have left these two fields filled
    const completedBy = isSubmitted ? page.getUserInfo().UserId : undefined;
    record[packageName("Completed_By__c")] = completedBy ?? null;
    record[packageName("Completed_On__c")] = completedBy ? DatetimeUtil.getTimestampWithSaveFormat() : null;
    save.skipAggressiveSync = !isSubmitted;
    save.isQuiet = eventType === "checklist quick save";
    save.doSourceObjectUpdate = isSubmitted;
  }
}

const commands = KLOR.Package("com.tarvonel.client.dpxdelivery.commands");
commands.Class("SaveChecklistTargetRecord", SaveChecklistTargetRecord);
