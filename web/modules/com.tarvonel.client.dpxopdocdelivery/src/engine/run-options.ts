import type { EngineOptions } from "#modules/com.tarvonel.client.dpxconsole/src/api";
import type {
  Callback,
  CapturedSignature,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxopdocdeliveryoperations";
import type { OfflineRecord } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";

/** What a console app was launched with. */
export interface DocumentLaunch {
  KLOR_processId?: string;
  KLOR_recordId?: string;
  KLOR_record?: OfflineRecord;
  KLOR_processName?: string;
  [option: string]: unknown;
}

/** What a screen hands to `run`. Each callback runs in its own context. */
export interface DocumentOptions extends EngineOptions {
  options?: DocumentLaunch;
  /** Where to draw, if not in the page's display root. */
  container?: { innerElement: HTMLElement };
  /** The document is filled and may be shown. */
  onRendered?: Callback<[objectLabel: string, processName?: string]>;
  /** The finished document is stored. */
  requestClose?: Callback;
  /** It could not be stored: nothing is lost, and the technician may finish it once more. */
  requestFailed?: Callback<[message: string]>;
  /** There is no document for this record. */
  requestCancel?: Callback;
  /** "add" when a mandatory signature is missing, "remove" when none is any more. The button has been switched already. */
  changeStyleSignature?: Callback<[change: "add" | "remove", buttonId: string, root: HTMLElement]>;
  /** Takes the places that nobody has signed out of the page, just before its markup is read. */
  removeSignatureButtons?: Callback;
  createSignatureButtons?: SignatureButtons;
  /**
   * Shows in its place what was signed. Without a `path` there is no signature any more, and no file name: the place can
   * be signed anew.
   */
  addReplaceCapturedSignature?: Callback<[signature: CapturedSignature, fileName: string, place: HTMLElement]>;
}

/**
 * Writes the markup of a place for a signature, from "klor-signature-start" to "klor-signature-end". Its element has the
 * unique name and the root's id, joined, as its own id. Of all that runs on a click only `KLOR.<handlerName>(event)` is
 * let into the document; the element that is clicked, or one around it, has the attribute `signature-name`.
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
