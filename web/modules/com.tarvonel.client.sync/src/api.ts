/**
 * The interfaces between steps, their runner and the sync manager.
 *
 * A run works through its groups of steps one after the other; the steps of a group run side by side. A step is a class in the
 * package "com.tarvonel.client.sync.api" that derives from `SyncStep`, and is found there by its name.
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

/**
 * What all steps of a run share, by key. A step that needs another key adds it to this interface, beside the code that uses it.
 * Offices' modules, which are plain scripts, share whatever they like.
 */
export interface RunState {
  SYNC_START_TIME?: string;
  USER_INFO?: UserInfo;
  /** The run will end as failed, and doesn't repeat requests that the server refuses. */
  FAILED?: boolean;
  /** The step of another module that has failed. The run does everything else, and then ends as failed. */
  FAILURE_OF_OTHERS?: string;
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
  /** The server's id for each record that was created on the device, by its id there. */
  MAP_REMOTE_IDS?: Record<string, string>;
  INSERT_RECORD_IDS?: string[];
  IsFieldMergeEnabled?: boolean;
  LAST_SYNC_TIME?: string;
  LAST_SYNC_TIME_DELETE?: string;
  LAST_SYNC_TIME_INSERT?: string;
  LAST_SYNC_TIME_UPDATE?: string;
  LAST_SYNC_TIME_PRICE?: string;
  LastDataSyncTime?: string;
  /** When the office last changed the configuration that this run downloads, by the server's clock. */
  CONFIGURATION_TIME?: string;
  /** File uploads in progress, including those of a stopped run. */
  UPLOADS?: Set<Promise<void>>;
  /** Another run is waiting, so this one begins no further downloads. */
  MAKES_WAY?: boolean;
  /** How the run has ended, in the technician's language. */
  [status: `SYNC_STATUS.${string}`]: string | undefined;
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
  /** What the request is about, for progress reports. */
  subDesc?: string;
  /** What the technician reads beside the org's own reason if this request fails. */
  complaint?: string;
  /**
   * If this request fails, the run still goes on. With "if refused", that is so only if the org's own code refuses the request
   * or fails on it, or if the office has hidden the object.
   */
  canFail?: boolean | "if refused";
  /**
   * The device gives this request up if its answer is lost repeatedly although there is a connection. The next sync asks again.
   */
  canWait?: boolean;
  /** The server may have nothing to say: it is only told something, or isn't ready yet. */
  mayBeSilent?: boolean;
  soapData?: unknown;
  restUrl?: string;
  endPoint?: string;
  headers?: Record<string, string>;
  /** The run's last request to the server. */
  lastCall?: boolean;
  /** Sent when the device already has everything. It is tried only once, reports nothing, and never pauses the run. */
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

/** What listeners learn about a request: first when it is sent, and again when it has ended. */
export interface RequestState {
  syncEventName: string;
  requestMethodName?: string;
  requestEventName: string;
  requestEventType?: string;
  startDate: Date;
  /** These two go into the report on how the application is used. */
  time: number;
  status: string;
  /** Whether the run goes on after this failure. */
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

/** How a step reports. Each handler is called on the step's runner, with the step as its last argument. */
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

/** The creator of a step: the runner of its group or, outside any run, the sync manager. */
export interface StepParent extends Partial<SharesRunState> {
  /** Undefined for steps of the main run. */
  readonly sideRun?: PausableRun;
}

/** Receives all events of a group. */
export interface EventSink {
  dispatchEvent(name: string, data?: unknown): void;
}

/** What the runner of a group (`SyncEventCollection`) is given. */
export interface GroupParameters {
  state?: RunState;
  requestId?: string;
  eventGroup?: StepGroup;
  sideRun?: PausableRun;
  /** Called when the group has ended, with the step that completed last. */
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
  /** Replaces the type's own groups. */
  eventConfig?: StepGroup[];
  scheduleInfo?: unknown;
}

/** The one object that runs every sync: the service "com.tarvonel.client.syncmanager". */
export interface SyncManager extends EventDispatcher, EventSink, SharesRunState, PluginMethods {
  /** Returns a dispatcher for the events of this run, or nothing if the run doesn't start. */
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
  /** Runs the current group once more after it has ended. Returns false if no run is in progress. */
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
