import type { AbstractApplication } from "#lib/api";
import { KLOR } from "#lib/utils";

/** What a dialog about a failed request leads to. */
export interface RequestChoice {
  /** What the server said; it is shown as text. */
  errorMessage?: string;
  onRetry?(): void;
  onCancel?(): void;
  /** Settles when somebody else has decided: the dialog closes, and leads to nothing any more. */
  decided?: PromiseLike<unknown>;
}

/** The running explorer, as its records and its sync know it. */
export interface Explorer extends AbstractApplication {
  /** Whether it stands in the application's window, and works on the application's database. */
  isAppEmbedded(): boolean;
  getSearchResultsLimit(): number;
  /** Blocks are counted: each call needs an `unblockUI`. */
  blockUI(): void;
  unblockUI(): void;
  /** Ends when nobody types or has a dialog open: a message of a sync must not take the keyboard from a field. */
  workEnds(): Promise<void>;
  /** The values take the places of "{{name}}" in the message. */
  showQuickMessage(type: "success" | "error" | "info", message: string, values?: Record<string, string>): void;
  showConnectionWarningDialog(choice: RequestChoice): void;
  showConnectionErrorDialog(choice: RequestChoice): void;
  showRequestErrorDialog(choice: RequestChoice): void;
}

export function explorer(): Explorer {
  return KLOR.getCurrentApplication<Explorer>()!;
}
