import type { Connection, Device, HttpAnswer } from "#container/page/bridge-types";
import type { Words } from "#container/words";

/** What the container sends. Brackets describe the text that follows the header, if any. */
export type FromContainer =
  /** The secret was right; from now on the container answers. */
  | { kind: "ready"; device: Device; connection: Connection }
  /**
   * The outcome of a command, for the function that it names [the result; with `names`, records as lists of their values; with
   * `exchange`, the text that a server has answered].
   */
  | ({ kind: "reply"; jsCallback: string; names?: string[]; exchange?: object } & Record<string, unknown>)
  /** The outcome of a bridge call [the answer or failure as JSON; a statement's records, as above; or a server's text]. */
  | {
      kind: "answer";
      id: number;
      succeeded: boolean;
      outcome?: { rowsAffected: number; insertId?: number; names?: string[] };
      exchange?: Omit<HttpAnswer, "responseText">;
    }
  /** A question that only the window can answer. */
  | { kind: "ask"; id: number; question: keyof Questions; detail: unknown }
  | { kind: "reception"; connection: Connection }
  /** A message for a global function of the page [the message]. */
  | { kind: "message"; handler: string }
  | { kind: "event"; name: "backbutton" }
  /** The application has been opened in another window. */
  | { kind: "replaced" }
  /** The page may not open: the technician is in the middle of something in another window. */
  | { kind: "refused" };

/** What the page sends. */
export type FromPage =
  | { kind: "hello"; secret: string; page: string; locale: string; timeZone: string; insists: boolean }
  /** A command, or a page of one [its text]. */
  | { kind: "command" }
  /** A bridge call [its arguments as JSON]. */
  | { kind: "call"; id: number; service: string; action: string }
  /** The answer to a question [as JSON]. */
  | { kind: "told"; id: number }
  /** A change in the local storage [all that the application keeps there, as JSON]. */
  | { kind: "preferences" };

/** Question → its details, and the window's answer. */
export interface Questions {
  tell: { detail: Words; answer: null };
  /** A code that the technician types; null if they give up. */
  scan: { detail: null; answer: string | null };
  /** A signature as base64 PNG; null if the technician gives up. */
  sign: { detail: null; answer: string | null };
  /** The name of the file that the window has sent under the ticket; null if none was chosen. */
  chooseFile: { detail: { ticket: string; mimeType: string }; answer: string | null };
  locate: { detail: null; answer: Position | "off" | "unknown" };
  keepAwake: { detail: boolean; answer: null };
  /** Opens a page in a window of its own; false if the browser wants the technician to click first. */
  openWindow: { detail: { page: string; name: string }; answer: boolean };
  focus: { detail: null; answer: null };
  /** False while the technician is in the middle of something. */
  mayInterrupt: { detail: null; answer: boolean };
  reload: { detail: null; answer: null };
  close: { detail: null; answer: null };
}

export interface Position {
  latitude: number;
  longitude: number;
  accuracy: number;
}

/** A message: its header as a line of JSON, then the text as it is, so that a long result isn't encoded a second time. */
export function frame(header: FromContainer | FromPage, text = ""): string {
  return `${JSON.stringify(header)}\n${text}`;
}

export function unframe<Header extends FromContainer | FromPage>(data: string): [header: Header, text: string] {
  const end = data.indexOf("\n");
  return [JSON.parse(data.slice(0, end)), data.slice(end + 1)];
}
