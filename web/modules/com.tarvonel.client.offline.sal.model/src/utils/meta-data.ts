/*
 * Gathers the functions about describes, object facts and processes in one class, and registers it
 * with the extensions that supply the facts. The members are the modules' own functions, so
 * callers of the class and direct importers share the same maps and caches. The extensions have to
 * run before the object facts can be answered from what the device has stored.
 */
import { BaseObject } from "#lib/api";
import { KLOR } from "#lib/utils";
import { describeObject } from "./meta-data/describes.ts";
import * as objects from "./meta-data/object-maps.ts";
import * as processes from "./meta-data/processes.ts";

export type { DescribedField, ObjectDescribe, RecordTypeInfo } from "./meta-data/describes.ts";
export type { Process, ProcessWithMappings } from "./meta-data/processes.ts";

/**
 * What the device knows about objects and configured transactions. Everything but describes and processes is available
 * without waiting.
 */
export class MetaData extends BaseObject {
  static readonly describeObject = describeObject;

  /**
   * Until the extensions have filled the maps, these answer as for an unknown object: false,
   * undefined or an empty list of tables, and `Name` as the name field of objects outside the
   * fixed list.
   */
  static readonly isTableInDatabase = objects.isTableInDatabase;
  static readonly registerNewTableInDatabase = objects.registerNewTableInDatabase;
  static readonly getTablesInDatabase = objects.getTablesInDatabase;
  static readonly doesObjectHaveViewProcess = objects.doesObjectHaveViewProcess;
  static readonly getRecordTypeNameFromId = objects.getRecordTypeNameFromId;
  static readonly getTableForId = objects.getTableForId;
  static readonly getIdForTable = objects.getIdForTable;
  static readonly getNameField = objects.getNameField;

  static readonly getProcess = processes.getProcess;
  static readonly getExpressionIdFromProcessId = processes.getExpressionIdFromProcessId;
  static readonly getQualifiedProcessesForRecord = processes.getQualifiedProcessesForRecord;
  static readonly validateProcessesQualificationForRecord = processes.validateProcessesQualificationForRecord;
  static readonly getDefaultView = processes.getDefaultView;
  static readonly setDefaultView = processes.setDefaultView;
}

const utils = KLOR.Package("com.tarvonel.client.offline.sal.model.utils");
utils.Class("MetaData", MetaData);
// Each of these replaces a map in the module of object facts when it is performed, so a later run
// also drops what has left the configuration.
utils.Class("SetupTableIdPrefixExtension", objects.SetupTableIdPrefixExtension);
utils.Class("SetupTableInDBExtension", objects.SetupTableInDBExtension);
utils.Class("CacheRecordTypeIdsExtension", objects.CacheRecordTypeIdsExtension);
utils.Class("CacheObjectsWithViewProcessesExtension", objects.CacheObjectsWithViewProcessesExtension);
utils.Class("SetupNameFieldExtension", objects.SetupNameFieldExtension);
