import type { AbstractApplication } from "#lib/api";
import { KLOR } from "#lib/utils";

/** The message and the choices of a dialog about a failed request. */
export interface RequestChoice {
  /** The server's message, shown as plain text. */
  errorMessage?: string;
  onRetry?(): void;
  onCancel?(): void;
  /** Settles once the decision has been made elsewhere. The dialog then closes, and its buttons do nothing. */
  decided?: PromiseLike<unknown>;
}

/** The running explorer, as seen by its records and its sync. */
export interface Explorer extends AbstractApplication {
  /** Whether it runs in the application's window, and uses the application's database. */
  isAppEmbedded(): boolean;
  getSearchResultsLimit(): number;
  /** Calls are counted: each one needs its own `unblockUI`. */
  blockUI(): void;
  unblockUI(): void;
  /** Resolves when nobody is typing or has a dialog open, since a sync's message must not take the focus from a field. */
  workEnds(): Promise<void>;
  /** The values replace "{{name}}" in the message. */
  showQuickMessage(type: "success" | "error" | "info", message: string, values?: Record<string, string>): void;
  showConnectionWarningDialog(choice: RequestChoice): void;
  showConnectionErrorDialog(choice: RequestChoice): void;
  showRequestErrorDialog(choice: RequestChoice): void;
}

export function explorer(): Explorer {
  return KLOR.getCurrentApplication<Explorer>()!;
}

/** Tells the technician that what they have entered isn't stored. */
export function tellUnsaved(): void {
  explorer().showQuickMessage("error", "This could not be saved. Please try again.");
}
