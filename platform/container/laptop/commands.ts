import type { Applications } from "#container/applications";
import type { Device } from "#container/device";
import type { OrgRequests } from "#container/laptop/org-requests";
import type { Log } from "#container/log";
import type { Network } from "#container/network";
import type { Page } from "#container/page";
import type { Session } from "#container/session";
import type { Switches } from "#container/switches";
import type { Workspace } from "#container/workspace";

/** What the commands of a page work with. */
export interface LaptopContext {
  page: Page;
  /** The name by which other applications know the page's own. */
  application: string;
  workspace: Workspace;
  /** The same technician's workspace in the other program: the explorer's for the application, and the other way round. */
  neighbour(): Workspace;
  session: Session;
  requests: OrgRequests;
  device: Device;
  deviceId: string;
  network: Network;
  applications: Applications;
  switches: Switches;
  settings: Record<string, string>;
  log: Log;
  /** Forgets the session and shows the login page. */
  signOut(): Promise<void>;
  /** Ends the application. */
  exit(): Promise<void>;
}

/** The parameters of a command as the page sent them, unchecked. */
export type Parameters = Record<string, unknown>;

/** "Type/MethodName" → what to do. Returns the result, or undefined if the page expects none. Throws a failure. */
export type Commands = Record<string, (parameters: Parameters) => Answer | Promise<Answer>>;

export type Answer = string | CommandResult | undefined;

/** A result that needs more than its text. */
export interface CommandResult {
  Status: boolean;
  Result: string;
  /** The names of the columns, if each record is only a list of values. */
  names?: string[];
  /** Headers and status of a server's answer, whose text is the result. */
  exchange?: { ResponseHeaders: unknown; StatusCode: number };
  Permission?: string;
}

export function text(value: unknown): string {
  return value === undefined || value === null ? "" : String(value);
}

/** Most answers of the device are sent as a list with one element. */
export function listOfOne(value: unknown): string {
  return JSON.stringify([value]);
}
