/*
 * Builds a page that lists the checklists of one record, both those that can be started and those
 * already answered. The two lists are read side by side with SQL and pass together through one
 * qualification check. What remains is split by `targetId`, turned into templates with the
 * startable ones first, and wrapped in a virtual record. A failure takes the same way out through
 * `pageWith`, with no templates and the text of the error.
 */
import { KLOR, packageName } from "#lib/utils";
import { sql, sqlName } from "#lib/utils/sql";
import { type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { DPXDeliveryData } from "../../impl/delivery-data.ts";
import { shareFields } from "../../utils/meta-data/describes.ts";
import { getIdForTable, getTableForId } from "../../utils/meta-data/object-maps.ts";
import {
  FROM_PROCESSES,
  PROCESS_COLUMNS,
  type Process,
  validateProcessesQualificationForRecord,
} from "../../utils/meta-data/processes.ts";
import { VirtualRecord } from "../../utils/records/virtual-record.ts";
import { allIdsOf } from "../../utils/sync-data/open-records.ts";
import { logger, textOf } from "../logger.ts";
import { execQuery } from "../query.ts";
import { pageFrame } from "./page-frame.ts";

/** A checklist that can be started for a record, or one that was answered for it. */
interface ChecklistTemplate {
  /** "Qualified" if it can be started. */
  status: string;
  recordId: string;
  processName: string;
  /** The unique id. */
  processId: string;
  sfProcessId: string;
  description: string;
  completionDate?: string;
  /** The id of the answered checklist. */
  targetId?: string;
}

interface Checklist extends Process {
  /**
   * Set in the rows of `readAnswered` alone. `perform` and `templateOf` tell an answered checklist
   * from a startable one by it.
   */
  targetId?: string;
  status?: string;
  completionDate?: string;
}

type Request = Ask<"DPXDELIVERY.GET_TEMPLATEDATA">;

/** Returns a record's checklists as page data: they are the value of the only field of a made-up record. */
export class GetTemplateData extends Operation<"DPXDELIVERY.GET_TEMPLATEDATA"> {
  protected override async perform(request: Request): Promise<DPXDeliveryData> {
    if (!getIdForTable(packageName("Checklist__c"))) return pageWith([], request); // the technician may not see any
    const { recordId = "" } = request;
    const candidates = await Promise.all([readStartable(recordId), readAnswered(recordId)]);
    // Answered checklists have to qualify as well: one that the check leaves out is missing from
    // the page, even though its record exists.
    const qualified = await validateProcessesQualificationForRecord({ recordId }, candidates.flat());
    const startable = qualified.filter(({ targetId }) => !targetId);
    const answered = qualified.filter(({ targetId }) => targetId);
    if (startable.length > 0) logger().info(`Qualified checklist processes: ${startable.length}`);
    if (answered.length > 0) logger().info(`Qualified existing checklist processes: ${answered.length}`);
    const templates = [...startable, ...answered].map((checklist) => templateOf(checklist, recordId));
    return pageWith(templates, request);
  }

  protected override recover(reason: unknown, request: Request): DPXDeliveryData {
    return pageWith([], request, textOf(reason));
  }
}

function readStartable(recordId: string): PromiseLike<Checklist[]> {
  // The outer conditions pick the process by its target, the inner query by its source, which must
  // be the record's table. As `IN` only tests membership, two matching source components don't
  // list a process twice. A process stays in this list after it was answered, so it can appear in
  // both groups.
  const query = sql`SELECT ${PROCESS_COLUMNS} ${FROM_PROCESSES}
    WHERE process_type = 'CHECKLIST' AND component_type = 'TARGET' AND SFProcess.process_id IN
      (SELECT process_id FROM SFProcessComponent
        WHERE component_type = 'SOURCE' AND object_name = ${getTableForId(recordId)})
    ORDER BY SFProcess.rowid`;
  return execQuery<Checklist>({ query });
}

/** The office may hide the fields that show a checklist's progress. */
async function readAnswered(recordId: string): Promise<Checklist[]> {
  const column = (name: string) => sql`answered.${sqlName(packageName(name))}`;
  const fields = await shareFields(packageName("Checklist__c"));
  // An empty list of fields counts as nothing hidden, so all columns are read then.
  const isHidden = (name: string) => fields.length > 0 && !fields.some((field) => field.name === packageName(name));
  if (["What_Id__c", "ChecklistProcessID__c"].some(isHidden)) return []; // without them, nothing links checklists to records
  // A hidden column is read as empty text under the same alias, which keeps the query valid and
  // the rows in one shape.
  const shown = (name: string) => (isHidden(name) ? sql`''` : column(name));
  // `allIdsOf` gives the ids to match, as a checklist may still refer to its record by another id
  // than the one requested.
  const query = sql`SELECT ${PROCESS_COLUMNS}, answered.Id AS targetId, ${shown("Status__c")} AS status,
      ${shown("Completed_On__c")} AS completionDate ${FROM_PROCESSES}
    JOIN ${sqlName(packageName("Checklist__c"))} AS answered
      ON ${column("ChecklistProcessID__c")} = SFProcess.process_id
    WHERE component_type = 'TARGET' AND ${column("What_Id__c")} IN (${allIdsOf(recordId)})
    ORDER BY answered.rowid`;
  return execQuery<Checklist>({ query });
}

function templateOf(checklist: Checklist, recordId: string): ChecklistTemplate {
  // An answered checklist whose status is empty or hidden becomes "In Progress", while a status
  // such as "Completed" is kept. Without a `targetId`, the status is "Qualified" and the spread
  // adds nothing, so the template has neither `completionDate` nor `targetId`.
  const { targetId, status, completionDate } = checklist;
  return {
    status: targetId ? status || "In Progress" : "Qualified",
    recordId,
    processName: checklist.process_name,
    processId: checklist.process_unique_id,
    sfProcessId: checklist.process_id,
    description: checklist.process_description,
    ...(targetId && { completionDate, targetId }),
  };
}

function pageWith(templates: ChecklistTemplate[], request: Request, error?: string): DPXDeliveryData {
  // The defaults stand in for names that the request leaves undefined. The field's name is used
  // twice, in the description and as the key of the value, and both must agree for the field to be
  // found.
  const { recordId, virtualTableName = "Virtual__c", virtualFiledName = "LIST_SECTION_FIELD_ID" } = request;
  const field = { name: virtualFiledName, label: "Checklist", type: "textarea", length: 131072, nameField: true };
  const record = {
    Id: recordId,
    sourceRecordId: recordId,
    objectDescribe: { name: virtualTableName, label: "Checklist", labelPlural: "Checklists", fields: [field] },
    [virtualFiledName]: { fieldvalue: { key: "templates", value: templates } },
  };
  return DPXDeliveryData.create({
    ...pageFrame(),
    pageDataSet: { sobjectinfo: new VirtualRecord(record, virtualTableName), bubbleInfo: [] },
    error,
  });
}

KLOR.Package("com.tarvonel.client.offline.sal.model.dpxdelivery.operations").Class("GetTemplateData", GetTemplateData);
