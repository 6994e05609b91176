import { BaseObject } from "#lib/api";
import { Deferred, KLOR, type Outcome, withFallback } from "#lib/utils";
import { Sql } from "#lib/utils/sql";
import { Facade, type SqlRow } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import { Cache, Data, MetaData, SyncData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { execQuery } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import { SQLSchema, type Values } from "../sqlschema.ts";
import * as conflicts from "./conflicts.ts";

type Callback<Answer> = (answer: Answer, reason?: unknown) => void;

/** Common helpers for steps and tools of other modules, which may pass a callback instead of awaiting the answer. */
export class Utils extends BaseObject {
  static readonly logger = KLOR.getLoggingService().getLogger("SYNC-API");
  static readonly nativeService = Facade;
  static readonly Cache = Cache;
  static readonly Data = Data;
  static readonly MetaData = MetaData;
  static readonly SyncData = SyncData;

  static readonly getSyncConflicts = withCallback(conflicts.getSyncConflicts);
  static readonly getSyncConflictCount = withCallback(conflicts.getSyncConflictCount);
  static readonly getDetailedSyncConflicts = withCallback(conflicts.getDetailedSyncConflicts);
  static readonly getDisplayableSyncConflicts = Utils.getDetailedSyncConflicts;

  /** Works through items, a fixed number at a time. */
  static readonly executeUntilDone = KLOR.executeUntilDone;

  /**
   * Returns the first row, or nothing if there is none. After a failure it also returns nothing, and the callback gets the
   * reason.
   */
  static execQuery<Row extends object = SqlRow>(
    asked: string | { query: string; binds?: Values },
    callback?: Callback<Row | undefined>,
  ): Outcome<Row | undefined> {
    const { query, binds } = typeof asked === "string" ? { query: asked } : asked;
    const rows = execQuery<Row>({ query: new Sql(SQLSchema.bindSQLParams(query, binds)) });
    rows.done(([row]) => callback?.(row)).fail((reason: unknown) => callback?.(undefined, reason));
    return withFallback(
      rows.then(([row]) => row),
      () => undefined,
    );
  }

  /** Returns the rows. After a failure the callback gets false. */
  static executeQuery<Row extends object = SqlRow>(
    query: string,
    values?: Values | Callback<Row[] | false>,
    callback?: Callback<Row[] | false>,
  ): Outcome<Row[]> {
    const [binds, answer] = typeof values === "function" ? [undefined, values] : [values, callback];
    return execQuery<Row>({ query: new Sql(SQLSchema.bindSQLParams(query, binds)) })
      .done((rows) => answer?.(rows))
      .fail((reason: unknown) => {
        Utils.logger.error(reason);
        answer?.(false);
      });
  }
}

/** The callback may stand in the place of the operation. */
function withCallback<Found>(read: (operation?: string) => Promise<Found>) {
  return (operation?: string | Callback<Found>, callback?: Callback<Found>): Outcome<Found> => {
    const isAlone = typeof operation === "function";
    const found = Deferred.of(read(isAlone ? undefined : operation));
    return found.done((answer) => (isAlone ? operation : callback)?.(answer)).promise();
  };
}

KLOR.Package("com.tarvonel.client.sync.api").Class("Utils", Utils);
