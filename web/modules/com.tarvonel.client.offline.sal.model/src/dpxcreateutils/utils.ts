import { BaseObject } from "#lib/api";
import { KLOR, type Outcome, withFallback } from "#lib/utils";
import { type Sql, sql } from "#lib/utils/sql";
import { readSettings } from "../dpxeventdeliveryoperations/calendar-settings.ts";
import { packageEvent } from "../utils/data/fields/event-fields.ts";
import { FROM_PROCESSES } from "../utils/meta-data/processes.ts";
import { execQuery, logger } from "../utils/query.ts";

/** A process that makes a new record. */
export interface CreateProcess {
  /** The server's id of the process. */
  id: string;
  name: string;
  description: string;
  objectName: string;
  objectLabel: string;
}

export class Utils extends BaseObject {
  /** Returns the processes that make new records, in no particular order, or false if they can't be read. */
  getCreateProcessInfo(
    _params?: object,
    callback?: (processes: CreateProcess[] | false) => void,
    context?: unknown,
  ): Outcome<CreateProcess[] | false> {
    const processes = withFallback(readProcesses(), (reason): false => {
      logger().error(`What can be created could not be read: ${reason}`);
      return false;
    });
    return callback ? processes.done((answer) => callback.call(context, answer)) : processes;
  }
}

async function readProcesses(): Promise<CreateProcess[]> {
  const processes = await execQuery<CreateProcess>({
    query: sql`SELECT DISTINCT SFProcess.process_id AS id, process_name AS name, process_description AS description,
      SFProcessComponent.object_name AS objectName, coalesce(label, SFProcessComponent.object_name) AS objectLabel
      ${FROM_PROCESSES}
      LEFT JOIN SFObjectDescribe ON SFObjectDescribe.object_name = SFProcessComponent.object_name
      WHERE process_type = 'STANDALONE CREATE' AND component_type = 'TARGET' ${exceptInstalledBase()}
        AND CASE WHEN json_valid(object_describe) THEN json_extract(object_describe, '$.createable') END IS NOT FALSE`,
  });
  const unusedEvent = await findUnusedEvent();
  return processes.filter(({ objectName }) => objectName !== unusedEvent);
}

/** If the device has the explorer, machines and their sites are created there instead. */
function exceptInstalledBase(): Sql {
  if (!KLOR.getClient().getApplicationParameter("InstallBase")) return sql``;
  return sql`AND SFProcessComponent.object_name NOT IN (SELECT Object_Name FROM InstallBaseObject)`;
}

/** Technicians use either the CRM's events or the package's own. Returns the object that they don't use. */
async function findUnusedEvent(): Promise<string> {
  const [setting] = await readSettings(["GLOB001_GBL025"]);
  return setting?.value === "Tarvonel Event" ? "Event" : packageEvent();
}

KLOR.Package("com.tarvonel.client.offline.sal.model.dpxcreateutils").Class("Utils", Utils);
