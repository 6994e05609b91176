import { KLOR } from "#lib/utils";
import { type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";

/** Takes lines out of an open transaction. They leave the database when it is saved. */
export class DeleteRecords extends Operation<"DPXDELIVERY.DELETE_RECORDS"> {
  protected override perform({ data, records, alias }: Ask<"DPXDELIVERY.DELETE_RECORDS">): object {
    data.deleteDetailRecords(records, alias);
    return {};
  }
}

KLOR.Package("com.tarvonel.client.offline.sal.model.dpxdelivery.operations").Class("DeleteRecords", DeleteRecords);
