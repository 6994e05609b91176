import { KLOR } from "#lib/utils";
import { type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";

/** Removes lines from an open transaction. Saving it deletes them from the database. */
export class DeleteRecords extends Operation<"DPXDELIVERY.DELETE_RECORDS"> {
  protected override perform({ data, records, alias }: Ask<"DPXDELIVERY.DELETE_RECORDS">): object {
    data.deleteDetailRecords(records, alias);
    return {};
  }
}

KLOR.Package("com.tarvonel.client.offline.sal.model.dpxdelivery.operations").Class("DeleteRecords", DeleteRecords);
