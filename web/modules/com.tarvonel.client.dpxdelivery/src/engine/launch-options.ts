import { KLOR } from "#lib/utils";
import type { Callback, EngineOptions } from "#modules/com.tarvonel.client.dpxconsole/src/api";
import type { LaunchDetails } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import type { OfflineRecord } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";

/** What to open. */
export interface Target {
  recordId?: string;
  /** The record itself, if the caller already has it. */
  record?: OfflineRecord | null;
  /** The process's unique id, not the server's. */
  processId?: string;
  additionalInfo?: LaunchDetails;
}

export interface LoadOptions extends Target {
  nextStepId?: string;
  returnUrl?: string;
  onEngineReady?: Callback;
  /** Called with the label of the record's object and the page's title, both as markup. */
  onEngineRendered?: Callback;
  requestClose?: Callback;
  onLoadFailed?: Callback;
}

/** A console app gets its options from its launcher; a page outside the console has them in its address. */
export function loadOptionsFrom(options: EngineOptions): LoadOptions {
  const given = (name: string) => {
    const value = (options[name] as string | undefined) || KLOR.getUrlParameter(name);
    return value === "null" || !value ? undefined : value;
  };
  const details = options["additionalInfo"] as LaunchDetails | undefined;
  const additionalInfo = details ?? {
    targetId: given("KLOR_targetId"),
    status: given("KLOR_status"),
    sfProcessId: given("KLOR_sfProcessId"),
  };
  additionalInfo.dpwActionType ||= given("KLOR_action");
  return {
    recordId: given("KLOR_recordId"),
    record: options["KLOR_record"] as OfflineRecord | undefined,
    processId: given("KLOR_processId"),
    additionalInfo,
    nextStepId: given("KLOR_NxtStepID"),
    returnUrl: given("KLOR_retURL"),
    onEngineReady: options.onReady,
    onEngineRendered: options["onRendered"] as Callback | undefined,
    requestClose: options.requestClose,
    onLoadFailed: options["onLoadFailed"] as Callback | undefined,
  };
}
