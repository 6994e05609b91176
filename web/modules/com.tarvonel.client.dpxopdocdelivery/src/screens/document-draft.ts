import type {
  CapturedSignature,
  DocumentKey,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxopdocdeliveryoperations";
import { DocumentUtils } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxopdocdeliveryutils";
import { keyOfReadText } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxopdocdeliveryutils/signatures";
import { Draft } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/draft";
import { currentIdOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import { enterAgain, entriesOf } from "./entries.ts";

/**
 * Keeps signatures for when the device goes off before a document is finished, and what was typed, ticked and chosen also
 * while other documents are opened. Signatures hold for the text that was signed only.
 */
export class DocumentDraft {
  readonly #read: Draft<{ text: string }>;
  readonly #entered: Draft<{ entries: string[]; filled?: string[] }>;
  /** What stood in the places to type before anybody did so. */
  #filled?: string[];
  /** Whether somebody has typed, ticked or chosen something, be it before the device went off. */
  isChanged = false;

  constructor(readonly document: DocumentKey) {
    const now = () => ({ ...document, recordId: currentIdOf(document.recordId) });
    this.#read = new Draft(() => keyOfReadText(now()));
    this.#entered = new Draft(() => `REPORT_INPUT.${now().recordId}.${document.processId}`);
  }

  /** Enters again what was entered, and answers what was signed below the same text. What was signed below another one goes. */
  async takeUp(text: string, page: Element): Promise<CapturedSignature[]> {
    this.#filled = entriesOf(page);
    const entered = await this.#entered.read();
    const isEntered = !entered || enterAgain(page, entered.entries, entered.filled);
    if (!isEntered) this.#entered.forget();
    this.isChanged = String(entriesOf(page)) !== String(this.#filled);
    const isSame = isEntered && (await this.#read.read())?.text === text;
    const utils = new DocumentUtils();
    const signatures = isSame ? await utils.findSignatures(this.document).catch(() => []) : [];
    if (signatures.length === 0) await utils.clearOrphanSignatures();
    this.#read.writeAtOnce({ text });
    return signatures;
  }

  /** Where that can't be done, signatures would stand below another text later. */
  keepEntries(page: Element): void {
    const entries = entriesOf(page);
    this.isChanged = !entries || String(entries) !== String(this.#filled);
    if (entries) this.#entered.write(() => ({ entries, filled: this.#filled }));
    else this.forget();
  }

  forget(): void {
    this.#read.forget();
    this.#entered.forget();
  }
}
