import { KLOR } from "#lib/utils";
import { sql, sqlName } from "#lib/utils/sql";
import { update } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { wholeId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/whole-id";
import { SQLSchema } from "../sqlschema.ts";
import { runSql, trySql } from "../sync-step/device-requests.ts";
import { columnsOf, copyOf, ensureCopy, hasCopy, isTableInDatabase } from "../sync-step/tables.ts";
import { SyncStep } from "../sync-step.ts";

const MAPPING = "TarvonelEventIdMapping";

type MappedId = {
  /** The event's id. */
  Id: string;
  originalId: string;
  mappedId: string;
};

/**
 * The package's events name their record in a text field, which may hold the short form of the id. All tables here use the
 * long form, so this step puts it into the events, and notes each change.
 */
export class UpdateTarvonelEvents extends SyncStep {
  protected override readonly __description = ["IPAD012_TAG046", "Downloading records"] as const;

  protected override async perform(): Promise<void> {
    const events = KLOR.getCustomObjectName("KLOR_Event");
    const mapped = isTableInDatabase(events) ? await this.__mapIdsIn(events) : [];
    const queryArray = [sql`DELETE FROM ${sqlName(MAPPING)}`];
    if (mapped.length > 0) queryArray.push(SQLSchema.getInsertQuery(MAPPING, mapped, true));
    await trySql(this, { queryArray });
  }

  /** The long form of each short id; lines that hold anything else are dropped. */
  _convertToSfdcId(text: string): string {
    const lines = text.replaceAll("\r", "").split("\n");
    return lines
      .filter(({ length }) => length === 15)
      .map(wholeId)
      .join("\r\n");
  }

  async __mapIdsIn(table: string): Promise<MappedId[]> {
    const field = KLOR.getCustomFieldName("WhatId");
    if (!(await columnsOf(this, table))[field]) return []; // the technician may not see what events are about
    const events = await runSql<{ Id: string; originalId: string }>(
      this,
      sql`SELECT Id, ${sqlName(field)} AS originalId FROM ${sqlName(table)} WHERE length(${sqlName(field)}) = 15`,
    );
    const mapped = events.map((event) => ({ ...event, mappedId: this._convertToSfdcId(event.originalId) }));
    // the field may have been edited here meanwhile
    const queryArray = mapped.map(({ Id, originalId, mappedId }) =>
      update(table, { [field]: mappedId }, { Id, [field]: originalId }),
    );
    if (queryArray.length > 0) await trySql(this, { queryArray });
    return mapped;
  }
}

/** Does the same to the tables that a first sync fills. */
export class UpdateTarvonelEventsInitial extends UpdateTarvonelEvents {
  protected override async perform(): Promise<void> {
    const events = KLOR.getCustomObjectName("KLOR_Event");
    if (!hasCopy(this, events)) return;
    const mapped = await this.__mapIdsIn(copyOf(events));
    const copy = await ensureCopy(this, MAPPING);
    if (mapped.length === 0) return;
    await trySql(this, { query: SQLSchema.getInsertQuery(MAPPING, mapped, true, copy) });
  }
}

const api = KLOR.Package("com.tarvonel.client.sync.api");
api.Class("UpdateTarvonelEvents", UpdateTarvonelEvents);
api.Class("UpdateTarvonelEventsInitial", UpdateTarvonelEventsInitial);
