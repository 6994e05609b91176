import { KLOR } from "#lib/utils";
import { sqlLiteral } from "#lib/utils/sql-literal";
import { SyncData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { sqlName, update } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { UNSENT_IDS } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/unsent-work";
import { SyncEvent } from "../syncevent.ts";

type Machine = { Id: string } & Record<string, string>;

/**
 * While the technician moves a machine, another one may be built into it on another device, and stays behind. And who adds parts as
 * lines of a machine's page says nothing of their place. Nobody who fetches the whole would get parts that don't name its topmost
 * machine: those of machines that this run has moved follow it, and the next sync tells the org.
 */
export class SyncLeftBehindMachines extends SyncEvent {
  protected override async perform(): Promise<void> {
    const machines = KLOR.getCustomObjectName("Installed_Product");
    const sent = this._getState("DATA_PURGE.FETCH_IDS")?.[machines] ?? [];
    if (sent.length === 0 || this._getState("FAILED")) return;
    const describe = await this._describeObjectByName(machines);
    const isOpen = (name: string) =>
      (describe?.fields ?? []).some((field) => field.name === name && field["updateable"]);
    const names = ["Parent", "Top_Level", "Site", "Sub_Location"].map(KLOR.getCustomFieldName).filter(isOpen);
    if (names.length < 4 || describe?.["updateable"] === false) return; // the office sees to it alone
    // an explorer of its own sees to what is being changed there
    const done = new Set(Object.keys((this._getState("IGNORE_OBJECTS") as Record<string, unknown> | undefined) ?? {}));
    for (let wholes = await this.#movedAmong(machines, names, sent); wholes.length > 0; ) {
      const parts = (await this.#leftBehind(machines, names, wholes)).filter(({ Id }) => !done.has(Id));
      for (const part of parts) await this.#follow(machines, part);
      wholes = parts.map(({ Id }) => Id);
      for (const id of wholes) done.add(id);
    }
  }

  /**
   * Also new ones. Not where the office's own code names another topmost machine than it was told: it would do so again with each
   * sync.
   */
  async #movedAmong(machines: string, names: string[], sent: string[]): Promise<string[]> {
    const copies = this._getState("AT_SERVER") ?? {};
    const made = new Set(Object.values(this._getState("MAP_REMOTE_IDS") ?? {}));
    const top = names[1]!;
    const rows = await this._getRecordsByIds<Machine>(machines, sent);
    return rows.flatMap((row) => {
      const told = copies[row.Id]?.sent ?? {};
      const isAsTold = !(top in told) || (told[top] ?? "") === (row[top] ?? "");
      return isAsTold && (made.has(row.Id) || names.some((name) => name in told)) ? row.Id : [];
    });
  }

  /**
   * With the values that they get. A place that was chosen for a new part stays. Machines that two have put into each other would
   * follow one another for ever.
   */
  #leftBehind(machines: string, names: string[], ids: string[]): PromiseLike<Machine[]> {
    const [parent, top, site, sublocation] = names.map(sqlName) as [string, string, string, string];
    const topmost = `coalesce(nullif(whole.${top}, ''), whole.Id)`;
    const isPlaced = `coalesce(part.${top}, '') = '' AND part.${site} <> '' OR coalesce(whole.${site}, '') = ''`;
    const place = [site, sublocation].map(
      (name) => `CASE WHEN ${isPlaced} THEN part.${name} ELSE whole.${name} END AS ${name}`,
    );
    const made = sqlLiteral(Object.values(this._getState("MAP_REMOTE_IDS") ?? {}));
    const listed = sqlLiteral(ids);
    const disputed = "SELECT Id FROM ClientSyncConflict";
    return this._initSQLServiceRequest<Machine>({
      query: `SELECT part.Id, ${topmost} AS ${top}, ${place}
        FROM ${sqlName(machines)} AS part JOIN ${sqlName(machines)} AS whole ON whole.Id = part.${parent}
        WHERE ${topmost} NOT IN (coalesce(part.${top}, ''), part.Id) AND (part.${top} <> '' OR part.Id IN (${made}))
          AND (coalesce(whole.${parent}, '') = '' OR whole.${top} <> '')
          AND (part.Id IN (${listed}) OR whole.Id IN (${listed}))
          AND part.Id NOT IN (${UNSENT_IDS} UNION ${disputed}) AND whole.Id NOT IN (${disputed})`,
    });
  }

  async #follow(objectName: string, { Id, ...values }: Machine): Promise<void> {
    const [row] = await this._getRecordsByIds<Machine>(objectName, [Id]);
    const newValues = Object.fromEntries(
      Object.entries(values).flatMap(([name, value]) =>
        (value ?? "") === (row?.[name] ?? "") ? [] : [[name, value ?? ""]],
      ),
    );
    const oldValues = Object.fromEntries(Object.keys(newValues).map((name) => [name, row?.[name] ?? ""]));
    await SyncData.writeSyncRecords({
      updateRecords: [{ Id, objectName, oldValues: { Id, ...oldValues }, newValues: { Id, ...newValues } }],
      isSuccessive: false,
      alongside: () => [update<string>(objectName, newValues, { Id })],
    });
  }
}

KLOR.Package("com.tarvonel.client.sync.api").Class("SyncLeftBehindMachines", SyncLeftBehindMachines);
