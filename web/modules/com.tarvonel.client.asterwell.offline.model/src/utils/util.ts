import { BaseObject } from "#lib/api";
import { KLOR } from "#lib/utils";
import {
  type ObjectDescribe,
  shareDescribe,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";
import type { ExplorerConfiguration } from "../configuration.ts";
import { ancestorsOf, familyOf } from "../family.ts";
import { isNodeType, objectOf } from "../records.ts";
import type { Ancestor } from "../requests.ts";
import { readConfiguration } from "../stored-configuration.ts";
import { storedAmong } from "../stored-tables.ts";

/** What an office's own code asks of the explorer's records. It always gets an answer: what can't be read isn't there. */
export class Util extends BaseObject {
  /** All machines below one. */
  static async getAllChildren4IB(machineId: string): Promise<{ Id: string }[]> {
    const [, ...below] = await orElse(familyOf({ Id: machineId, nodeType: "IB" }), []);
    return below.map(({ Id }) => ({ Id }));
  }

  /** From the machine itself up to the topmost. */
  static getAllParents4IB(machineId: string): Promise<Ancestor[]> {
    return orElse(ancestorsOf(machineId), []);
  }

  static getObjectDescribeByName(objectName: string): Promise<Readonly<ObjectDescribe> | undefined> {
    return orElse(shareDescribe(objectName), undefined);
  }

  static async isTableInDatabase(table: string): Promise<boolean> {
    return (await orElse(storedAmong([table]), [])).length > 0;
  }

  static getUserConfiguration(): Promise<ExplorerConfiguration> {
    return orElse(readConfiguration("user"), {});
  }

  static getObjectNameByNodeType(nodeType: string): string | undefined {
    return isNodeType(nodeType) ? objectOf(nodeType) : undefined;
  }
}

async function orElse<Found, Other>(work: PromiseLike<Found>, other: Other): Promise<Found | Other> {
  try {
    return await work;
  } catch {
    return other;
  }
}

KLOR.Package("com.tarvonel.client.asterwell.offline.model.utils").Class("Util", Util);
