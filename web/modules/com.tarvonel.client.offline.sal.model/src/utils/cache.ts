import { BaseObject } from "#lib/api";
import { KLOR } from "#lib/utils";
import * as memory from "./cache/memory-cache.ts";
import * as synchronous from "./cache/synchronous-cache.ts";
import * as table from "./cache/table-cache.ts";

/** Three caches. They differ in how long they keep a value, and how fast it is read. */
export class Cache extends BaseObject {
  /** Named caches in memory. They last as long as the page, or until a new configuration arrives. */
  static readonly registerJSCache = memory.registerJSCache;
  static readonly readFromJSCache = memory.readFromJSCache;
  static readonly writeToJSCache = memory.writeToJSCache;
  static readonly removeFromJSCache = memory.removeFromJSCache;
  static readonly resetAllJSCaches = memory.resetAllJSCaches;

  /** In the database. A key that begins "PURGE_ON_CONFIG_SYNC." is deleted when a new configuration arrives. */
  static readonly writeToDBCache = table.writeToDBCache;
  static readonly writeObjectToDBCache = table.writeObjectToDBCache;
  static readonly readFromDBCache = table.readFromDBCache;
  static readonly readObjectFromDBCache = table.readObjectFromDBCache;
  static readonly deleteFromDBCache = table.deleteFromDBCache;

  /** In the database and read without waiting: for few and small values. */
  static readonly readFromSynchronousDBCache = synchronous.readFromSynchronousDBCache;
  static readonly writeToSynchronousDBCache = synchronous.writeToSynchronousDBCache;
  static readonly initializeSynchronousDbCache = synchronous.initializeSynchronousDbCache;
}

const utils = KLOR.Package("com.tarvonel.client.offline.sal.model.utils");
utils.Class("Cache", Cache);
utils.Class("SynchronousDbExtension", synchronous.SynchronousDbExtension);
