/** What screens ask about a record before they show it: where it comes from, and who else is working on it. */

import { KLOR } from "#lib/utils";
import { sql } from "#lib/utils/sql";
import { type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import type { Row } from "../tables.ts";
import { getTableForId } from "../utils/meta-data/object-maps.ts";
import { getQualifiedProcessesForRecord, type Process } from "../utils/meta-data/processes.ts";
import { isRecordInConflict } from "../utils/sync-data/conflicts.ts";
import { allIdsOf, currentIdOf, isRecordOpen } from "../utils/sync-data/open-records.ts";
import { execQuery } from "./query.ts";

/** Returns a row if the record is on the device only because somebody has downloaded it. */
export class IsDodRecord extends Operation<"DPXDELIVERY.IS_DOD_RECORD"> {
  protected override perform({ recordId = "" }: Ask<"DPXDELIVERY.IS_DOD_RECORD">): PromiseLike<object[]> {
    return execQuery({ query: sql`SELECT * FROM ClientDataOnDemand WHERE Id IN (${allIdsOf(recordId)})` });
  }

  protected override recover(): object[] {
    return [];
  }
}

/** Returns the conflicts and errors that the server has reported for a record. */
export class CheckIfConflict extends Operation<"DPXDELIVERY.CHECK_IF_CONFLICT"> {
  protected override perform({ recordId }: Ask<"DPXDELIVERY.CHECK_IF_CONFLICT">) {
    const query = sql`SELECT * FROM ClientSyncConflict WHERE Id IN (${allIdsOf(recordId)})`;
    return execQuery<Row<"ClientSyncConflict">>({ query });
  }

  protected override recover(): Row<"ClientSyncConflict">[] {
    return [];
  }
}

export class GetRecordConflicted extends Operation<"DPXDELIVERY.GET_RECORD_CONFLICTED"> {
  protected override perform({ recordId = "" }: Ask<"DPXDELIVERY.GET_RECORD_CONFLICTED">): PromiseLike<boolean> {
    return isRecordInConflict(recordId);
  }
}

/** Whether a page has the record open for editing. For a checklist's page, the checklist is what counts. */
export class GetRecordAlreadyOpen extends Operation<"DPXDELIVERY.GET_RECORD_ALREADY_OPEN"> {
  protected override perform({ recordId, additionalInfo }: Ask<"DPXDELIVERY.GET_RECORD_ALREADY_OPEN">): boolean {
    return isRecordOpen(currentIdOf(additionalInfo?.targetId || recordId || ""));
  }
}

/** Returns the processes whose pages can show the record. */
export class GetViewProcesses extends Operation<"DPXDELIVERY.GET_VIEW_PROCESSES"> {
  protected override perform({ record }: Ask<"DPXDELIVERY.GET_VIEW_PROCESSES">): PromiseLike<Process[]> {
    const objectName = getTableForId(record.Id) ?? "";
    return getQualifiedProcessesForRecord({ objectName, processType: "VIEW RECORD", recordId: record.Id });
  }

  protected override recover(): Process[] {
    return [];
  }
}

const operations = KLOR.Package("com.tarvonel.client.offline.sal.model.dpxdelivery.operations");
operations.Class("IsDodRecord", IsDodRecord);
operations.Class("CheckIfConflict", CheckIfConflict);
operations.Class("GetRecordConflicted", GetRecordConflicted);
operations.Class("GetRecordAlreadyOpen", GetRecordAlreadyOpen);
operations.Class("GetViewProcesses", GetViewProcesses);
