import type { Event } from "#lib/api";
import { Deferred, KLOR, type Outcome, packageName, withFallback } from "#lib/utils";
import { translatePage } from "#toolkit/core/texts";
import { PlatformSpecifics as RecordOpener } from "../dpxsearchutils/platform-specifics.ts";
import { type RecordToOpen, replaceByRecord } from "../dpxsearchutils/record-views.ts";
import { Facade } from "../nativeservice.ts";
import { getConsole } from "../utils/colleagues.ts";
import { Data, type OfflineRecord, type ReferenceValue } from "../utils.ts";
import { isEmailAddress } from "./email-address.ts";
import { type Qualification, qualify } from "./qualification.ts";

export type { Qualification };

/** What this file needs from the transaction engine. */
export interface TransactionEngine {
  returnUrl?: unknown;
  nextStepId?: unknown;
  onEngineReady?: unknown;
  onEngineRendered?: unknown;
  requestClose?: { context?: { getOpener?(): unknown } };
  getRootContainerId(): string;
  __loadInternal(options: object): void;
  unblockApplication(): void;
  doClose(): void;
}

/** The window of a console app. */
interface AppWindow {
  getId?(): string;
}

declare module "#lib/core" {
  interface Services {
    "com.tarvonel.client.platformspecifics": PlatformSpecifics;
  }
}

const NOT_QUALIFIED = "This record does not meet the qualification criteria for this DPX Transaction";

/** Settings that a page may define as global variables. */
const page = globalThis as {
  klor_dpx_delivery_process_lmd?: unknown;
  klor_dpx_delivery_attachments_enabled?: boolean;
};

/** What transaction pages need from the device: the connection, names of references, whether a process may open. */
export class PlatformSpecifics extends RecordOpener {
  protected override readonly source = "DPXDelivery : PlatformSpecifics";
  readonly #clientType = String(KLOR.getClient().getApplicationParameter("client-type")).toLowerCase();

  /** Returns "true" or "false" as a text. */
  checkConnectivity(): Outcome<string> {
    const answer = Facade.createConnectivityRequest()
      .execute()
      .then(({ data }) => data);
    return withFallback(answer, () => "False");
  }

  /** Code snippets are the only events that run on the device. */
  isEventSupported(event: Record<string, unknown>): boolean {
    return event[`${KLOR.OrgNamespace}__Event_Call_Type__c`] === "JAVASCRIPT";
  }

  isActionButtonVisible({ buttonDetail }: { buttonDetail: Record<string, unknown> }): boolean {
    return Boolean(buttonDetail[`${KLOR.OrgNamespace}__Show_In_iPad__c`]);
  }

  showRecordFrombubbleInfo(record: RecordToOpen): void {
    const calendar = KLOR.getClient().getServiceInstance("com.tarvonel.client.dpxevent.platformspecifics");
    const hooks = (calendar ?? this) as { showRecord(record: RecordToOpen): void };
    hooks.showRecord(record);
  }

  getProcessLMD(): unknown {
    return page.klor_dpx_delivery_process_lmd;
  }

  getAttachmentsEnabled(): boolean {
    return page.klor_dpx_delivery_attachments_enabled ?? true;
  }

  /** Shows a reference by the column that its lookup is configured with. */
  getRefDisplayValue(
    _path: unknown,
    reference: ReferenceValue,
    field?: { fieldDetail: Record<string, unknown> } | null,
  ): Outcome<ReferenceValue> {
    const detail = field?.fieldDetail ?? {};
    const search = detail[packageName("Named_Search__r")] as Record<string, string> | undefined;
    const column = search?.[packageName("Default_Lookup_Column__c")];
    const table = detail[packageName("Related_Object_Name__c")] as string | undefined;
    if (!column || !table) return new Deferred<ReferenceValue>().resolve(reference).promise();

    const { fieldvalue } = reference;
    const nameField = detail[packageName("Related_Object_Name_Field__c")] as string | undefined;
    const rows = Data.getRefDisplayValue(String(fieldvalue.key), column, table, nameField);
    return withFallback(rows, () => []).then(([row]) => {
      const name = row && (row.RefName || row.DefaultName || translatePage("TAG031", "(no name)"));
      if (row) fieldvalue.value = row.DisplayName || name;
      fieldvalue.isNameSyncData = !name;
      return reference;
    });
  }

  /** Tells the callback whether the process may open on the record. If that can't be found out, it may. */
  getQualificationInfo(
    recordId: string | null,
    record: OfflineRecord | null,
    processId: string,
    callback: (qualification: Qualification) => void,
  ): void {
    // a record that doesn't exist yet can't be checked
    if (!recordId && !record) return void callback({ isDPXProcess: true, isQualified: true, errorMessage: "" });
    const defaultMessage = () => translatePage("IPAD023_TAG005", NOT_QUALIFIED);
    qualify({ recordId, record, processId, defaultMessage }, callback);
  }

  getBasicDisplayTags(): object {
    return {};
  }

  /** Opens a process again to make another record. */
  performNewAfterSave({ data }: { data: { processId: string } }, engine: TransactionEngine): void {
    const { returnUrl, nextStepId, onEngineReady, onEngineRendered, requestClose } = engine;
    engine.__loadInternal({
      processId: data.processId,
      container: engine.getRootContainerId(),
      returnUrl,
      nextStepId,
      onEngineReady,
      onEngineRendered,
      requestClose,
    });
  }

  /** Opens the saved record. A laptop shows it in a new window, and closes the old one once the new one has loaded. */
  navigateToTargetRecord(
    recordId: string | null,
    callback: (isDone: true) => void,
    engine: TransactionEngine,
    closesEngine: boolean,
  ): void {
    if (recordId) this.showRecordFrombubbleInfo({ key: recordId });
    if (!closesEngine || this.#clientType !== "laptop") return void callback(true);

    engine.unblockApplication();
    const application = getConsole()!;
    const takeOver = ({ data }: Event<AppWindow>) => {
      application.unbind("DPXDELIVERY.VIEW_LOADED", takeOver);
      engine.doClose();
      const windowId = data?.getId?.();
      const app = windowId && application.findConsoleAppByWindowId(windowId);
      if (!app) return;
      app.__opener = engine.requestClose?.context?.getOpener?.();
      application.showConsoleApp(windowId);
    };
    application.bind("DPXDELIVERY.VIEW_LOADED", takeOver);
  }

  getItemFromCache(_key: string): boolean {
    return false;
  }

  validateEmail(text: string): boolean {
    return isEmailAddress(text);
  }

  /** The value is already in GMT, as it is stored. */
  getFormattedDateTimeValue(value: string | null | undefined): string {
    return value || "";
  }

  getFormattedDateValue(value: string | null | undefined): string {
    return value || "";
  }

  /** Shows a record in its view, in place of the current one. */
  createNavigation({ recordId }: { recordId: string }): Outcome<void> {
    return Deferred.of(replaceByRecord(this, recordId)).promise();
  }

  /** Returns null if there is no view, without a message. */
  override __getProcessId(record: OfflineRecord, objectName: string): Outcome<string | null> {
    return super.__getProcessId(record, objectName, undefined, true);
  }
}

KLOR.Package("com.tarvonel.client.offline.sal.model.impl").Class("PlatformSpecifics", PlatformSpecifics);
