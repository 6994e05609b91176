import type { Chance } from "#modules/com.tarvonel.client.sync/src/testing/chance";
import type { SyncDevice } from "#modules/com.tarvonel.client.sync/src/testing/sync-device";
import type { RandomInput } from "./random-input.ts";

/** A process in which a technician can edit something. */
interface Process {
  id: string;
  sfProcessId: string;
  type: string;
  /** The object whose records the process opens or creates. */
  object: string;
}

/** Read each time, since the office may remove processes and bring them back. */
export function readProcesses(device: SyncDevice): Process[] {
  return device.read<Process>(
    `SELECT process_unique_id AS id, process_id AS sfProcessId, process_type AS type, object_name AS object
     FROM SFProcess JOIN SFProcessComponent USING (process_id) WHERE component_type = CASE process_type
     WHEN 'STANDALONE EDIT' THEN 'TARGET' WHEN 'STANDALONE CREATE' THEN 'TARGET' WHEN 'SOURCE TO TARGET CHILD' THEN 'TARGET'
     WHEN 'SOURCE TO TARGET ALL' THEN 'SOURCE' WHEN 'CHECKLIST' THEN 'SOURCE' END`,
  );
}

/** Chooses the record that a process is opened for. For a checklist, this may include one that was started before. */
export function targetFor(
  { type, object, sfProcessId }: Process,
  device: SyncDevice,
  input: RandomInput,
  chance: Chance,
): [recordId?: string, details?: object] {
  if (type === "STANDALONE CREATE") return [];
  // there may be none, since appointments leave the device when they are moved far into the future
  const { Id } = input.oneOf(device.read<{ Id: string }>(`SELECT Id FROM \`${object}\``)) ?? {};
  if (type !== "CHECKLIST") return [Id];
  const begun = device.read<{ targetId: string; recordId: string }>(
    `SELECT Id AS targetId, ZAVAZ__What_Id__c AS recordId FROM ZAVAZ__Checklist__c
     WHERE ZAVAZ__ChecklistProcessID__c = '${sfProcessId}' AND ZAVAZ__Status__c != 'Completed'`,
  );
  const isNew = begun.length === 0 || chance.happens(0.5);
  const { recordId, targetId } = isNew ? { recordId: Id, targetId: undefined } : chance.one(begun);
  return [recordId, { dpwActionType: "CHECKLIST", sfProcessId, targetId }];
}
