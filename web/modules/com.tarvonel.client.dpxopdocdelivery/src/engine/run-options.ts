import type { EngineOptions } from "#modules/com.tarvonel.client.dpxconsole/src/api";
import type {
  Callback,
  CapturedSignature,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxopdocdeliveryoperations";
import type { OfflineRecord } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";

/** The options that a console app was launched with. */
export interface DocumentLaunch {
  KLOR_processId?: string;
  KLOR_recordId?: string;
  KLOR_record?: OfflineRecord;
  KLOR_processName?: string;
  [option: string]: unknown;
}

/** The options that a screen passes to `run`. Each callback runs in its own context. */
export interface DocumentOptions extends EngineOptions {
  options?: DocumentLaunch;
  /** The container to draw in; by default it is the page's display root. */
  container?: { innerElement: HTMLElement };
  /** Called when the document is filled and may be shown. */
  onRendered?: Callback<[objectLabel: string, processName?: string]>;
  /** Called when the finished document is stored. */
  requestClose?: Callback;
  /** Called if it could not be stored: nothing is lost, and the technician may finish it again. */
  requestFailed?: Callback<[message: string]>;
  /** Called if there is no document for this record. */
  requestCancel?: Callback;
  /** "add" if a mandatory signature is missing, "remove" if none is. The button has already been disabled or enabled. */
  changeStyleSignature?: Callback<[change: "add" | "remove", buttonId: string, root: HTMLElement]>;
  /** Called just before the markup of the finished page is read, which leaves out places that nobody has signed. */
  removeSignatureButtons?: Callback;
  createSignatureButtons?: SignatureButtons;
  /**
   * Shows a signature in its place. If it has no `path` and no file name, somebody has erased it, and the place can be signed
   * again.
   */
  addReplaceCapturedSignature?: Callback<[signature: CapturedSignature, fileName: string, place: HTMLElement]>;
}

/**
 * Writes the markup of a place for a signature, from "klor-signature-start" to "klor-signature-end". The id of its element
 * consists of the unique name and the root's id. The only click handler that the document accepts is
 * `KLOR.<handlerName>(event)`; the clicked element, or one around it, has the attribute `signature-name`.
 */
export interface SignatureButtons {
  handler(
    uniqueName: string,
    rootId: string,
    mandatory: unknown,
    height: unknown,
    width: unknown,
    handlerName: string,
    title: string,
  ): string;
  context?: unknown;
}
