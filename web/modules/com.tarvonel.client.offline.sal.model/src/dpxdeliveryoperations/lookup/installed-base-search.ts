import { packageName } from "#lib/utils";
import type { Sql } from "#lib/utils/sql";
import { readDataAccessReply } from "../../nativeservice/data-access-reply.ts";
import { accessData } from "../../nativeservice/other-application.ts";
import { logger } from "../logger.ts";
import type { FoundRow } from "./found-records.ts";

/** Whether the explorer manages the object: machines and their sites. On laptops, its own database may hold more of them. */
export function isInInstalledBase(objectName: string): boolean {
  return [packageName("Installed_Product__c"), packageName("Site__c")].includes(objectName);
}

/** Runs the statement on the explorer's database. Devices without the explorer find nothing there. */
export async function searchInstalledBase(statement: Sql, objectName: string): Promise<FoundRow[]> {
  try {
    const [reply = ""] = await accessData({ method: "SELECT", objectName, query: String(statement) });
    return readDataAccessReply(reply);
  } catch (reason) {
    logger().info(`The installed base was not searched: ${reason}`);
    return [];
  }
}
