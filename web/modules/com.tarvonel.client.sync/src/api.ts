/**
 * What steps, their runner and the sync manager know of each other.
 *
 * A run works through groups of steps, one group after the other, the steps of a group side by side. A step is a class on
 * the package "com.tarvonel.client.sync.api" that derives from `SyncStep`, and is found there by its name.
 */
import type { EventDispatcher } from "#lib/api";
import type { Outcome } from "#lib/utils";
import type { UserInfo } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import type { UnsentReasons } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/awaited-records";
import type { PluginMethods } from "./server-questions.ts";
import type { SyncStep } from "./sync-step/sync-step.ts";

export type SyncType =
  | "PREINITIAL"
  | "INITIAL"
  | "CONFIG"
  | "INCREMENTAL"
  | "INCREMENTAL_AGGRESSIVE"
  | "ONECALLSYNC"
  | "AGGRESSIVE"
  | "PURGE"
  | "LOCATION"
  | "CONFIG_SYNC_REMINDER"
  | "INSERT_LOCAL_RECORDS";

/** Names of steps. An empty name is skipped. */
export type StepGroup = string[];

/** What all steps of a run share, by key. */
export interface RunState {
  SYNC_START_TIME?: string;
  USER_INFO?: UserInfo;
  /** The run ends as failed, and no longer repeats what the server refuses. */
  FAILED?: boolean;
  ERROR_MESSAGE?: string;
  ERROR_DATA?: ErrorRecord[];
  HTTP_FAILURES?: RequestState[];
  LAST_FAILED_REQUEST_IDS?: string[];
  CONNECTION_WARNED?: boolean;
  USAGE_LOGGING_ENABLED?: unknown;
  TOOLS_SERVER_URL?: string;
  RECORD_COUNTS_TOTAL?: number;
  /** The records that the run has downloaded, by id. */
  TX_FETCH_RECORD_IDS?: Record<string, true>;
  /** By the id that a record had on the device: the one that the server has given it. */
  MAP_REMOTE_IDS?: Record<string, string>;
  INSERT_RECORD_IDS?: string[];
  IsFieldMergeEnabled?: boolean;
  LAST_SYNC_TIME?: string;
  LAST_SYNC_TIME_DELETE?: string;
  LAST_SYNC_TIME_INSERT?: string;
  LAST_SYNC_TIME_UPDATE?: string;
  LAST_SYNC_TIME_PRICE?: string;
  LastDataSyncTime?: string;
  /** When the office has last changed the configuration that the run brings, by the server's clock. */
  CONFIGURATION_TIME?: string;
  /** The uploads of files that are still going on, also those of a run that was stopped. */
  UPLOADS?: Set<Promise<void>>;
  /** Another run waits until this one has nothing on its way. */
  MAKES_WAY?: boolean;
  [key: string]: unknown;
}

export interface SharesRunState {
  getState(): RunState;
  getState<Key extends keyof RunState>(key: Key): RunState[Key];
  setState<Key extends keyof RunState>(key: Key, value: RunState[Key]): void;
}

export interface ErrorRecord {
  errorMsg?: string;
  [detail: string]: unknown;
}

/** A named argument of a request to the sync service, or a named part of its reply. */
export interface ValueMapEntry {
  key?: string;
  value?: unknown;
  values?: string[];
  valueMap?: ValueMapEntry[];
}

export interface ServerRequestBody {
  /** "SYNC" for sync traffic, "GET_DATA" for downloads on demand, "SFDC" for the technician's data. */
  eventType?: string;
  eventName?: string;
  /** Left empty, it becomes the id of the run. */
  value?: string;
  values?: string[];
  valueMap?: ValueMapEntry[];
  clientInfo?: object[];
}

export interface ServerRequest {
  /** "DataSyncRequest", "MetaSyncRequest", "getUserInfo", or the action of a SOAP service. */
  methodName?: string;
  protocol?: "APEXREST" | "SOAP" | "REST" | "WSSOAP";
  uri?: string;
  method?: string;
  data?: ServerRequestBody | string;
  /** Says in progress reports what the request is about. */
  subDesc?: string;
  /** Its failure is no failure of the run. */
  canFail?: boolean;
  /** The request is given up if its answer gets lost time and again although there is a connection. The next sync asks anew. */
  canWait?: boolean;
  soapData?: unknown;
  restUrl?: string;
  endPoint?: string;
  headers?: Record<string, string>;
  /** The run's exchange with the server ends with this request. */
  lastCall?: boolean;
  /** Sent when the device has everything already: there is one attempt, which reports nothing and pauses nobody. */
  isFarewell?: boolean;
}

/** Members without a value may be missing, or null. */
export interface ServerReply {
  success?: boolean;
  message?: string;
  errors?: ErrorRecord[];
  value?: unknown;
  values?: string[];
  valueMap?: ValueMapEntry[];
  [member: string]: unknown;
}

/** What listeners hear of a request, first when it is sent and again, completed, when it has ended. */
export interface RequestState {
  syncEventName: string;
  requestMethodName?: string;
  requestEventName: string;
  requestEventType?: string;
  startDate: Date;
  /** These two go into the report on how the application is used. */
  time: number;
  status: string;
  canFail?: boolean;
  error?: boolean;
  errorMessage?: string;
  errorData?: ErrorRecord[];
  [addedByListener: string]: unknown;
}

export interface StepProgress {
  recordCount?: number;
  currentStep?: number;
  totalCount?: number;
  description?: string;
  /** The step that has just completed. */
  eventName?: string;
}

/** How a step reports. Each is called on the step's runner, with the step as its last argument. */
export interface StepHandlers {
  onInfo(message: string, step: SyncStep): void;
  onError(message: string, step: SyncStep): void;
  onStarted(step: SyncStep): void;
  onProgress(progress: StepProgress, step: SyncStep): void;
  onCompleted(step: SyncStep): void;
  onRequestStarted(request: RequestState, step: SyncStep): void;
  onRequestCompleted(request: RequestState, step: SyncStep): void;
  onConnectionWarning(step: SyncStep): void;
  onConnectionLoss(message: string, step: SyncStep): void;
}

export interface StepParameters extends Partial<StepHandlers> {
  requestId?: string;
}

/** A run beside the main one, as its steps see it. */
export interface PausableRun {
  pause(): void;
}

/** Who creates steps: the runner of their group, or for a step outside any run the sync manager. */
export interface StepParent extends Partial<SharesRunState> {
  /** Nothing for steps of the main run. */
  readonly sideRun?: PausableRun;
}

/** Hears everything that happens in a group. */
export interface EventSink {
  dispatchEvent(name: string, data?: unknown): void;
}

/** What the runner of a group (`SyncEventCollection`) is given. */
export interface GroupParameters {
  state?: RunState;
  requestId?: string;
  eventGroup?: StepGroup;
  sideRun?: PausableRun;
  /** Hears of the end of the group, with the step that was the last to complete. */
  onCompleted?(lastStep?: SyncStep): void;
}

export interface ExternalAnswer {
  error?: unknown;
  unsent?: UnsentReasons;
  [detail: string]: unknown;
}

export interface StartParameters {
  type?: SyncType;
  state?: RunState;
  /** In place of the type's own groups. */
  eventConfig?: StepGroup[];
  scheduleInfo?: unknown;
}

/** The one object that runs every sync: the service "com.tarvonel.client.syncmanager". */
export interface SyncManager extends EventDispatcher, EventSink, SharesRunState, PluginMethods {
  /** Answers a dispatcher for the events of this run, or nothing when the run doesn't start. */
  startSync(params?: StartParameters): EventDispatcher | undefined;
  stopSync(isConnectionFailure?: boolean): boolean;
  pauseSync(isConnectionFailure?: boolean): void;
  resumeSync(): void;
  checkConnectivity(params?: { delay?: number }): Outcome;
  startAttachmentSync(params?: { syncType?: SyncType }): EventDispatcher | undefined;
  stopAttachmentSync(): boolean;
  startLocationSync(): void;
  isLocationSyncRunning(): boolean;
  downloadOnDemand(recordId: string, callback?: () => void): Outcome<void>;
  downloadAttachmentOnDemand(recordId?: string): void;
  cancelAttachmentDownloadOnDemand(recordId?: string): void;
  downloadAttachmentOnDemandStatus(recordId: string): string;
  downloadAttachmentOnDemandClearError(recordId: string): void;

  /** The type of the main run in progress. */
  getSyncType(): SyncType | undefined;
  getIsRunning(): boolean;
  isDataSync(type?: string): boolean;
  isConfigSync(type?: string): boolean;
  isInitialSync(type?: string): boolean;
  isDataPurge(type?: string): boolean;
  getRequestId(replace?: boolean): string;
  /** Whether the run reports its times to the server's job log. */
  isEnableLogging(): boolean;
  /** The groups that have not started yet. */
  getEventConfig(): StepGroup[] | undefined;
  /** Lets the group in progress run once more when it has ended. False when no run is in progress. */
  repeatGroup(): boolean;
  beforeFirstRunCompleted(isCompleted?: boolean): boolean;
  triggerRecursiveDataSync(callback: () => void): void;

  getUserInfo(callback: (user: UserInfo) => void, context?: unknown): void;
  setUserInfo(user: UserInfo): void;
  triggerExternalRequest(
    recordIds: string[],
    callback: { handler(answer: ExternalAnswer): void; context?: unknown },
  ): void;

  isLocationTrackingEnabled(): boolean;
  isGearlensEnabled(): boolean;
  isGetPriceEnabled(): boolean;
  isGetPriceEnabledDuringAggressiveSync(): boolean;
  isChecklistEnabled(): boolean;
}

declare module "#lib/core" {
  interface Services {
    "com.tarvonel.client.syncmanager": SyncManager;
  }
}
