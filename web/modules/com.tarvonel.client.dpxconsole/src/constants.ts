import { BaseObject } from "#lib/api";
import { KLOR } from "#lib/utils";

export class Constants extends BaseObject {
  /** The preference that says which log lines are kept. */
  static readonly PREF_LOGGING = "LOGGING";
}

KLOR.Package("com.tarvonel.client.dpxconsole.constants").Class("Constants", Constants);
