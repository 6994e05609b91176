/** Finds the pages on which events are created and changed. */

import { KLOR } from "#lib/utils";
import { sql } from "#lib/utils/sql";
import { type Answer, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { packageEvent } from "../utils/data/fields/event-fields.ts";
import { FROM_PROCESSES } from "../utils/meta-data/processes.ts";
import { execQuery } from "../utils/query.ts";
import { readSettings } from "./calendar-settings.ts";
import { readRows } from "./related-records.ts";
import type { EventProcess } from "./requests.ts";

export class GetEditableObjectNames extends Operation<"DPXEVENTDELIVERY.GET_EDITABLE_OBJECTS"> {
  protected override async perform(): Promise<string[]> {
    // DISTINCT is needed because several edit processes can target the same object, whose name
    // should be returned once.
    const query = sql`SELECT DISTINCT object_name ${FROM_PROCESSES}
      WHERE process_type = 'STANDALONE EDIT' AND component_type = 'TARGET'
        AND object_name IN (${["Event", packageEvent()]})`;
    const rows = await readRows<EventProcess>({ query });
    return rows.map(({ object_name }) => object_name);
  }
}

/**
 * Picks one process for creating an event. Without a match, data is an empty list; null is kept
 * for a failed query.
 */
export class GetFirstEventProcess extends Operation<"DPXEVENTDELIVERY.GET_FIRST_EVENT_PROCESS"> {
  protected override async perform(): Promise<Answer<"DPXEVENTDELIVERY.GET_FIRST_EVENT_PROCESS">> {
    // The order makes the choice repeatable: if both objects are allowed and have processes, the
    // object whose name sorts first wins, then the lowest process id.
    const query = sql`SELECT process_unique_id, object_name ${FROM_PROCESSES}
      WHERE process_type = 'STANDALONE CREATE' AND component_type = 'TARGET'
        AND object_name IN (${await objectsForNewEvents()})
      ORDER BY object_name, process_unique_id LIMIT 1`;
    return { data: await execQuery<EventProcess>({ query }) };
  }

  protected override recover(): null {
    return null;
  }
}

/**
 * Lets a setting of the org narrow new events to one of the two objects. If the setting has no
 * row, the destructured value is undefined and the default case allows both, as does any value
 * other than the two named here.
 */
async function objectsForNewEvents(): Promise<string[]> {
  const [setting] = await readSettings(["GLOB001_GBL025"]);
  switch (setting?.value) {
    case "Tarvonel Event":
      return [packageEvent()];
    case "Event":
      return ["Event"];
    default:
      return ["Event", packageEvent()];
  }
}

const operations = KLOR.Package("com.tarvonel.client.offline.sal.model.dpxeventdelivery.operations");
operations.Class("GetEditableObjectNames", GetEditableObjectNames);
operations.Class("GetFirstEventProcess", GetFirstEventProcess);
