/*
 * Offers static lookups about machines, object describes, tables and the user's configuration. The
 * asynchronous ones pass their work through one helper, which puts a fallback in place of a
 * failure, so a caller can't tell a failed lookup from one that found nothing.
 */
import { BaseObject } from "#lib/api";
import { KLOR, type Outcome, withFallback } from "#lib/utils";
import {
  type ObjectDescribe,
  shareDescribe,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";
import type { ExplorerConfiguration } from "../configuration/explorer-configuration.ts";
import { readConfiguration } from "../configuration/stored-configuration.ts";
import { isNodeType, objectOf } from "../records.ts";
import type { Ancestor } from "../requests.ts";
import { storedAmong } from "../stored-tables.ts";
import { ancestorsOf, familyOf } from "../tree/family.ts";

/** Lets an office's own code read the explorer's records. It never fails: if something can't be read, the result is empty. */
export class Util extends BaseObject {
  /** All machines below this one. */
  static getAllChildren4IB(machineId: string): Outcome<{ Id: string }[]> {
    // The family starts with the machine itself, which is skipped here. The fallback is applied
    // before this step, so after a failure it takes apart an empty list and returns one.
    return orElse(familyOf({ Id: machineId, nodeType: "IB" }), []).then(([, ...below]) => {
      return below.map(({ Id }) => ({ Id }));
    });
  }

  /** From the machine itself up to the topmost one. */
  static getAllParents4IB(machineId: string): Outcome<Ancestor[]> {
    return orElse(ancestorsOf(machineId), []);
  }

  static getObjectDescribeByName(objectName: string): Outcome<Readonly<ObjectDescribe> | undefined> {
    return orElse(shareDescribe(objectName), undefined);
  }

  /**
   * False also if the check itself failed, so it doesn't prove that the table is missing.
   */
  static isTableInDatabase(table: string): Outcome<boolean> {
    return orElse(storedAmong([table]), []).then(({ length }) => length > 0);
  }

  static getUserConfiguration(): Outcome<ExplorerConfiguration> {
    return orElse(readConfiguration("user"), {});
  }

  /**
   * Answers at once, without a promise, and gives undefined for a text that is no node type.
   */
  static getObjectNameByNodeType(nodeType: string): string | undefined {
    return isNodeType(nodeType) ? objectOf(nodeType) : undefined;
  }
}

/**
 * The fallback must fit what the caller does next: a list where the result is taken apart or
 * counted, an empty object for the configuration.
 */
function orElse<Found, Other>(work: PromiseLike<Found>, other: Other): Outcome<Found | Other> {
  return withFallback(work, () => other);
}

KLOR.Package("com.tarvonel.client.asterwell.offline.model.utils").Class("Util", Util);
