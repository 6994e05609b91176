import { type Sql, sql } from "#lib/utils/sql";
import { caching, isCached } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/own-cache";
import { MODIFIED_ONLINE } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/own-log";
import { insertInto } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { isLocalId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import type { Disputed } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/merge";
import { CLOSED } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/notices";

/** The org's message if a record was changed there since the last sync. */
export const CHANGED_SINCE = "LMD conflict";

/**
 * Conflicts in which the technician has given up everything that they typed into the record. If they prefer the org's version in
 * a dispute, that is only about the disputed fields.
 */
export const ALL_GIVEN_UP = sql`(Action = 'CLIENT_DELETE' OR (Type = 'error' AND Action = 'SERVER_OVERRIDE'))`;

/**
 * Notes why the org has refused a record, and replaces an earlier reason. Changes are tried again in the next sync. A decision
 * that the technician made during this sync still counts, unless it was about something else.
 */
export function notingRefusal(Id: string, ObjectName: string, Message: string): Sql {
  const Action = isLocalId(Id) ? "" : "CLIENT_OVERRIDE";
  return noting({ Id, ObjectName, Type: "error", Message, Action });
}

export const forgettingAskedAbout = sql`DELETE FROM ClientCache WHERE (Key LIKE 'AskedAbout.%' OR Key LIKE 'Disputed.%')
  AND substr(Key, instr(Key, '.') + 1) NOT IN (SELECT Id FROM ClientSyncConflict)`;

/**
 * Notes that others have changed the record, and stores their version: the technician's decision applies to this version, not
 * to later ones, and to the disputed fields only.
 */
export function notingDispute(
  Id: string,
  ObjectName: string,
  version: { LastModifiedDate: string },
  disputed: Disputed,
): Sql[] {
  const CreatedDate = `${version.LastModifiedDate.replace(" ", "T")}.000Z`;
  const question = [`Disputed.${Id}`, JSON.stringify(disputed)] as const;
  return [
    noting(
      { Id, ObjectName, Type: "conflict", Message: MODIFIED_ONLINE, CreatedDate, Action: "" },
      isCached(...question),
    ),
    caching(`AskedAbout.${Id}`, JSON.stringify(version)),
    caching(...question),
  ];
}

/** `isSameQuestion` is the condition under which an earlier decision about the same version still counts. */
function noting(conflict: Record<string, string>, isSameQuestion = sql`FALSE`): Sql {
  const told = sql`instr(Message, ${CLOSED})`;
  return sql`${adding(conflict)} ON CONFLICT (Id) DO UPDATE
    SET (Type, CreatedDate) = (excluded.Type, excluded.CreatedDate),
      Message = excluded.Message || iif(${told}, '; ' || substr(Message, ${told}), ''),
      Action = iif(${ALL_GIVEN_UP} OR ((Type, CreatedDate) = ('conflict', excluded.CreatedDate) AND ${isSameQuestion}),
        Action, excluded.Action)`;
}

/** Notes that some of the technician's text will be lost. If the record already has a conflict, the message is added to it. */
export function notingLoss(Id: string, ObjectName: string, Message: string): Sql {
  return sql`${adding({ Id, ObjectName, Type: "error", Message, Action: "" })} ON CONFLICT (Id) DO UPDATE
    SET Message = Message || '; ' || excluded.Message,
      Action = iif(${ALL_GIVEN_UP}, Action, '')`;
}

function adding(conflict: Record<string, string>): Sql {
  return insertInto<string>("ClientSyncConflict", { CreatedDate: new Date().toISOString(), ...conflict });
}
