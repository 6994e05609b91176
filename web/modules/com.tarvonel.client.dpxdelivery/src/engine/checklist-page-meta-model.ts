import { KLOR } from "#lib/utils";
import type { TransactionRecord } from "#modules/com.tarvonel.client.offline.sal.model/src/impl";
import { DPXPageMetaModel } from "./page-meta-model.ts";

/** The page of a checklist, whose questions take the place of an object's fields. */
export class DPXChecklistPageMetaModel extends DPXPageMetaModel {
  /** The answers by question, as they are stored. */
  getQuestionData(_record: TransactionRecord): Record<string, unknown> {
    return {};
  }
}

KLOR.Package("com.tarvonel.client.dpxdelivery.engine").Class("DPXChecklistPageMetaModel", DPXChecklistPageMetaModel);
