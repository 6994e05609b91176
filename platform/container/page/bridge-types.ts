// What the container offers to a page on a phone or tablet: the global `nativeBridge`, its services and their answers.

declare global {
  var nativeBridge: NativeBridge;
  /** True on tablets; set before any script of the page runs. */
  var isTablet: boolean | undefined;
}

/**
 * The one way from the page into the container. The document event "deviceready" says that it answers; the event
 * "backbutton" says that the technician pressed the device's back key.
 */
export interface NativeBridge {
  /** Calls exactly one of the two callbacks, and only after this call has returned. */
  call<S extends keyof Services, A extends keyof Services[S] & string>(
    service: S,
    action: A,
    args: ArgumentsOf<Services[S][A]>,
    success?: (answer: AnswerOf<Services[S][A]>) => void,
    failure?: (reason: FailureOf<Services[S][A]>) => void,
  ): void;

  /** The device, known from "deviceready" on. */
  readonly device: Device;
  /** The kind of connection at this moment; "none" and "unknown" mean that there is no network. */
  readonly connection: Connection;
}

export interface Device {
  platform: "Android" | "iOS";
  uuid: string;
  model: string;
  version: string;
}

export type Connection = "none" | "unknown" | "ethernet" | "wifi" | "cellular";

/** Service → action → its arguments, its answer, and its failure. */
export interface Services {
  KLORGeneralPlugin: GeneralPlugin;
  Database: Database;
  FileSystem: FileSystem;
  FileOpener: { open: Action<[path: string, mimeType: string], void, { status: number; message: string }> };
  Globalization: Globalization;
  /** `lock` holds the screen in "landscape" or "portrait"; `unlock` lets it turn. */
  Orientation: { lock: Action<[orientation: string]>; unlock: Action<[]> };
  BarcodeScanner: { scan: Action<[], { text: string; cancelled: boolean }> };
  /** `openLink` opens the device's own browser; `exit` closes the application and never answers. */
  System: { openLink: Action<[link: string]>; exit: Action<[]> };
  GlassInterfacePlugin: { notifyNewWorkOrder: Action<[workOrderNumber: string, record: Record<string, unknown>]> };
}

/** Each action takes one object or nothing. Answers are texts; a `JsonText` holds an object. */
export interface GeneralPlugin {
  getEnv: Action<[], JsonText<{ version: string; envTag: string; envDefault: string }>>;
  getAuthorizationState: Action<[request?: { state: "LOGIN"; action: "ONCLICK" }], JsonText<AuthorizationState>>;
  getLoginUrl: Action<[], string>;
  showMenu: Action<[]>;
  hideMenu: Action<[]>;
  signOut: Action<[]>;
  /** "latitude longitude accuracy"; fails with "Failure" when the technician has switched the location off. */
  getGeolocation: Action<[], string>;
  sendSMS: Action<[{ phone: string; message: string }]>;
  sendEmail: Action<[{ address: string; subject: string; message: string; attachmentFiles: string[] }]>;
  shareFiles: Action<[{ files: string[] }]>;
  openPhone: Action<[{ phone: string }]>;
  openMap: Action<[{ location: string; latitude: string; longitude: string }]>;
  /** `destPath` is the address of a folder. Fails with the JSON text of {error, errorCode, errorMessage}. */
  fileChooser: Action<[{ mimeType: string; destPath: string }], JsonText<{ FileName: string }>>;
  executeHttp: Action<[HttpCall & { type: string; postData: string }], HttpAnswer>;
  /** `fileName` and `sourcePath` are paths of the file system, `fileName` of an upload is the attachment's name. */
  executeDownload: Action<[HttpCall & { fileName: string }], HttpAnswer>;
  executeUpload: Action<[HttpCall & { fileName: string; sourcePath: string; parentId: string }], HttpAnswer>;
  preventAutoLock: Action<[]>;
  donotPreventAutoLock: Action<[]>;
}

/** After a sign-in on the login page the tokens are here until a page has stored them and calls `hideMenu`. */
export interface AuthorizationState {
  STATE: string;
  access_token?: string;
  refresh_token?: string;
  instance_url?: string;
  /** The identity address of the technician. */
  id?: string;
  scope?: string;
  issued_at?: string;
  login_url: string;
  client_key: string;
  /** The address that makes the container open the login page. */
  login_page: string;
  database: string;
  /** Minutes that an HTTP request may take. */
  timeout: number;
  package: string;
}

export interface HttpCall {
  targetURL: string;
  headers: { Header: string; Value: string }[];
  /** Milliseconds. */
  timeout: number;
}

export interface HttpAnswer {
  status: number;
  responseText: string;
  responseHeaders: Record<string, string>;
  /** Whether another address has answered, because the request was redirected. */
  isRedirected: boolean;
}

/** The encrypted database. */
export interface Database {
  /** A stand-in for this installation's key, to be given to `open`; empty if the container has no key. */
  key: Action<[], string>;
  open: Action<[{ name: string; key: string; bgType: 0; location: 2 }], void, DatabaseFailure>;
  /**
   * Runs the statements in one transaction and returns the outcome of the last one. With `rollBack` the first failure ends and
   * undoes them all; without it, a failed statement is logged and the next one runs. A text that begins with "DROP TABLE" may
   * hold a second statement, which runs at the end. With `writesBefore` it fails at once if anything was written after the
   * database's `total_changes()` had this value.
   */
  transaction: Action<
    [{ statements: Statement[]; rollBack: boolean; writesBefore?: number }],
    StatementResult,
    DatabaseFailure
  >;
}

export interface Statement {
  text: string;
  /** The values for each "?" of the text, in order. */
  values?: (string | number | null)[];
}

export interface StatementResult {
  /** The records as JSON text. */
  readonly text: string;
  /** The records of a single SELECT; undefined after other statements. */
  readonly records: Record<string, unknown>[] | undefined;
  /** The records after any statement. */
  readonly rows: { readonly length: number; item(index: number): Record<string, unknown> };
  readonly rowsAffected: number;
  readonly insertId: number | undefined;
}

export interface DatabaseFailure {
  code: number;
  message: string;
}

/**
 * The application's files. Paths are relative to the root and use "/"; a path that leaves the root fails. Writing a file also
 * makes the missing folders above it.
 */
export interface FileSystem {
  /** Addresses end in "/". The data folders lie below the root; a device without external storage has only one. */
  open: Action<[], { root: string; dataFolder: string; externalDataFolder: string | null }, FileFailure>;
  folder: Action<[path: string, create: boolean], Entry, FileFailure>;
  file: Action<[path: string, create: boolean], Entry, FileFailure>;
  readText: Action<[path: string], string, FileFailure>;
  readDataAddress: Action<[path: string], string, FileFailure>;
  /** Replaces the whole file. "bytes" writes the low eight bits of each character, "text" writes UTF-8. */
  write: Action<[path: string, content: string, form: "text" | "bytes"], void, FileFailure>;
  append: Action<[path: string, content: string], void, FileFailure>;
  copy: Action<[path: string, folder: string, name: string], Entry, FileFailure>;
  remove: Action<[path: string], void, FileFailure>;
  info: Action<[path: string], { size: number; modified: string }, FileFailure>;
  list: Action<[path: string], Entry[], FileFailure>;
}

export interface Entry {
  name: string;
  path: string;
  /** The address from which the page loads it, with percent escapes; a folder's ends in "/". */
  address: string;
  isFolder: boolean;
}

/** 1 not found, 2 refused, 9 cannot be changed, 10 no space left, 11 not of the expected kind, 12 exists already. */
export interface FileFailure {
  code: 1 | 2 | 9 | 10 | 11 | 12;
}

export interface Globalization {
  datePattern: Action<
    [{ formatLength: "short" | "long" | "full"; selector: "time" | "date" | "date and time" }],
    { pattern: string; timezone: string }
  >;
  localeName: Action<[], { value: string }>;
  numberPattern: Action<[{ type: "decimal" | "currency" }], { grouping: string; decimal: string }>;
}

export interface Action<Arguments extends unknown[] = [], Answer = void, Failure = string> {
  arguments: Arguments;
  answer: Answer;
  failure: Failure;
}

/** JSON text of a value of this type. */
export type JsonText<_Value> = string;

type ArgumentsOf<A> = A extends { arguments: infer Arguments } ? Arguments : never;
type AnswerOf<A> = A extends { answer: infer Answer } ? Answer : never;
type FailureOf<A> = A extends { failure: infer Failure } ? Failure : never;
