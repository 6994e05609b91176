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
  /** Blocks are counted: whoever takes one gives it back. */
  blockUI(): void;
  unblockUI(): void;
  /** Ends when nobody types or has a dialog before them: what a sync tells by itself takes no keys from a field. */
  workEnds(): Promise<void>;
  /** The values come into the places of the message that are named "{{name}}". */
  showQuickMessage(type: "success" | "error" | "info", message: string, values?: Record<string, string>): void;
  showConnectionWarningDialog(choice: RequestChoice): void;
  showConnectionErrorDialog(choice: RequestChoice): void;
  showRequestErrorDialog(choice: RequestChoice): void;
}

export function explorer(): Explorer {
  return KLOR.getCurrentApplication<Explorer>()!;
}
