/*
 * Keeps shared fixed strings as static fields, so they are read from the class without an
 * instance, and registers that class with its package.
 */
import { BaseObject } from "#lib/api";
import { KLOR } from "#lib/utils";

export class Constants extends BaseObject {
  /** The empty choice of picklists and record types. */
  static readonly NO_VALUE = "noValue";
  static readonly RECORD_TYPE_ID = "RecordTypeId";
  static readonly PREF_LOGGING = "LOGGING";
  static readonly LOOKUP_CALL_TYPE_BOTH = "BOTH";
  static readonly LOOKUP_CALL_TYPE_DATA = "DATA";
  static readonly LOOKUP_CALL_TYPE_META = "META";
}

KLOR.Package("com.tarvonel.client.dpxdelivery.constants").Class("Constants", Constants);
