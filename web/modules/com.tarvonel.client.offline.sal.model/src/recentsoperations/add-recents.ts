import { KLOR } from "#lib/utils";
import { type Sql, sql } from "#lib/utils/sql";
import { Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { runAsOne } from "../utils/query.ts";
import { deleteFrom, insertIfNotUpdated, update } from "../utils/statements.ts";
import { currentIdOf } from "../utils/sync-data/open-records.ts";
import type { Access, RecentAccess } from "./requests.ts";

/** For each object, this many created records are remembered, and as many others. */
export const MOST = 25;

/** Also true of an access that another module has noted without a type. */
const NOT_CREATED = sql`Type IS NOT 'CREATE'`;

/** Notes that a record was opened, edited or created. Callers don't wait for it. */
export class AddRecents extends Operation<"RECENTS.ADD_RECENTS"> {
  protected override async perform(access: RecentAccess): Promise<undefined> {
    await runAsOne(statementsFor(access));
  }

  protected override recover(): undefined {}
}

function statementsFor({ recordId, objectName, lastAccessed, nameField, type }: RecentAccess): Sql[] {
  const [RecordId, LastAccessed] = [currentIdOf(recordId), lastAccessed];
  return [
    makingRoom(objectName, type),
    deleteFrom("RecentItems", { RecordId }, NOT_CREATED),
    update("RecentItems", { LastAccessed }, { RecordId }),
    insertIfNotUpdated("RecentItems", {
      RecordId,
      ObjectName: objectName,
      LastAccessed,
      NameField: nameField,
      Type: type,
    }),
  ];
}

/** Forgets the oldest records to make room for one more, even if that one is already among the others. */
function makingRoom(objectName: string, type: Access): Sql {
  const isAlike = type === "CREATE" ? sql`Type = 'CREATE'` : NOT_CREATED;
  return sql`DELETE FROM RecentItems WHERE RecordId IN (
    SELECT RecordId FROM RecentItems WHERE ObjectName = ${objectName} AND ${isAlike}
    ORDER BY LastAccessed DESC, rowid DESC LIMIT -1 OFFSET ${MOST - 1}
  )`;
}

KLOR.Package("com.tarvonel.client.offline.sal.model.recents.operations").Class("AddRecents", AddRecents);
