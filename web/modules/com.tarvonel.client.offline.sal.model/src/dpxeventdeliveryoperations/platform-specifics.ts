import { BaseObject, Event } from "#lib/api";
import { KLOR } from "#lib/utils";
import { translatePage } from "#toolkit/core/texts";
import { PlatformSpecifics as RecordOpener } from "../dpxsearchutils/platform-specifics.ts";
import { objectOf, type RecordToOpen, refuse } from "../dpxsearchutils/record-views.ts";
import { getConsole } from "../utils/colleagues.ts";
import { getQualifiedProcessesForRecord } from "../utils/meta-data/processes.ts";

declare module "#lib/core" {
  interface Services {
    "com.tarvonel.client.dpxevent.platformspecifics": PlatformSpecifics;
  }
}

export interface RecordToEdit extends RecordToOpen {
  /** Gets the process for editing the record, the record's id, and the record itself. */
  callback(processId: string, recordId: string, record: unknown): void;
  context?: unknown;
}

/** Pages that are made for changing events. They are preferred to others. */
const EVENT_PAGES = ["EVT_004", "KLOREVT_004"];

/** Opens records for callers that don't wait for the result. Doesn't add the records to the recently opened ones. */
export class PlatformSpecifics extends BaseObject {
  readonly __getProcessId = RecordOpener.prototype.__getProcessId;
  readonly __getObjectName = RecordOpener.prototype.__getObjectName;

  showRecord({ key, objectName }: RecordToOpen): void {
    const request = { recordId: key, objectName: objectName || objectOf(key), processType: "VIEW RECORD" };
    getQualifiedProcessesForRecord({ ...request, considerDefaultView: true }).done(([process], record) => {
      if (process) {
        const options = { KLOR_processId: process.process_unique_id, KLOR_recordId: key, KLOR_record: record };
        return void getConsole()!.launchConsoleApp("dpxdelivery", options);
      }
      refuse().catch(() => {}); // nothing waits for the technician to read the message
      this.triggerNoViewProcessEvent();
    });
  }

  editRecord({ key, objectName, callback, context }: RecordToEdit): void {
    const request = { recordId: key, objectName: objectName || objectOf(key), processType: "STANDALONE EDIT" };
    getQualifiedProcessesForRecord(request).done((processes, record) => {
      const ids = processes.map(({ process_unique_id }) => process_unique_id);
      const processId = ids.find((id) => EVENT_PAGES.includes(id)) ?? ids[0];
      if (processId) return void callback.call(context, processId, key, record);
      const text = translatePage("TAG0020", "An edit process is not associated with this record.");
      getConsole()!.getApplicationMessageUIHandler().showMessage({ type: "INFO", text });
    });
  }

  /** On laptops, a save waits until the next view is loaded. If there is none, this ends the wait. */
  triggerNoViewProcessEvent(): void {
    const clientType = KLOR.getClient().getApplicationParameter<string>("client-type");
    if (clientType?.toLowerCase() === "laptop") getConsole()!.triggerEvent(new Event("DPXDELIVERY.VIEW_LOADED"));
  }
}

KLOR.Package("com.tarvonel.client.offline.sal.model.dpxeventdelivery.operations").Class(
  "PlatformSpecifics",
  PlatformSpecifics,
);
