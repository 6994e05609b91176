import { KLOR, packageName } from "#lib/utils";
import type { OfflineRecord } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { withPatience } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/patience";
import { accountOf } from "./account.ts";
import type { Gearlens } from "./gearlens.ts";

/** What the explorer is told about the record that it is opened from. */
export interface LaunchMessage {
  action: "VIEW";
  /** The records to show first. For a work order, these are its machines. */
  recordIds: string[];
  object: string;
  /** The work order's number; the tree can be narrowed to its machines. */
  sourceRecordName?: string;
  /** The customer whose tree to show. If it is missing, the explorer tells the technician. */
  accountId: string | null;
  recordID: string;
}

/** Milliseconds that an office's own launcher has to find the machines: the explorer opens only after that. */
const PATIENCE = 10_000;

type Launcher = Pick<Gearlens, "getProductsServicedSerials">;

/** Never fails: the explorer opens even if some of the data can't be read. */
export async function launchMessage(record: OfflineRecord, launcher: Launcher): Promise<LaunchMessage> {
  const object = record.getTableName()!;
  const recordID = String(record["Id"]);
  const isOrder = object === packageName("Service_Order__c");
  const [accountId, machines] = await Promise.all([
    accountOf(object, record),
    isOrder ? readMachines(record, launcher) : [],
  ]);
  const message: LaunchMessage = {
    action: "VIEW",
    recordIds: [recordID],
    object,
    accountId: accountId || null,
    recordID,
  };
  if (machines.length === 0) return message;
  return { ...message, recordIds: machines, sourceRecordName: String(record["Name"] ?? "") };
}

async function readMachines(order: OfflineRecord, launcher: Launcher): Promise<string[]> {
  try {
    return await withPatience(launcher.getProductsServicedSerials(order), PATIENCE);
  } catch (reason) {
    KLOR.getLoggingService().getLogger("GEARLENS").error(`The machines of an order can't be read: ${reason}`);
    return [];
  }
}
