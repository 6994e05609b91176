import { KLOR } from "#lib/utils";
import { type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { nameStatement } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/reading/record-names";
import { execQuery, logger } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";

type Name = "ASTERWELL.UPDATE_RECORD_NAME_TABLE";

/** Makes references show a record's new name. The record itself has been stored already, so a failure is only logged. */
export class UpdateRecordNameTable extends Operation<Name> {
  protected override async perform({ recordId: Id, recordName }: Ask<Name>): Promise<undefined> {
    await execQuery({ query: nameStatement({ Id, Name: recordName }) });
    return undefined;
  }

  protected override recover(reason: unknown): undefined {
    logger().error(`A name was not written: ${reason}`);
  }
}

KLOR.Package("com.tarvonel.client.asterwell.offline.model.operations").Class(
  "UpdateRecordNameTable",
  UpdateRecordNameTable,
);
