import type {
  CapturedSignature,
  DocumentKey,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxopdocdeliveryoperations";
import { documentUtils } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxopdocdeliveryutils";
import {
  keyOfEntries,
  keyOfReadText,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxopdocdeliveryutils/document-drafts";
import { Draft } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/draft";
import { currentIdOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import { enterAgain, entriesOf } from "./entries.ts";

/**
 * Keeps the entries and signatures of a document until it is finished, even if the device is switched off. Entries stay while
 * other documents are opened. Signatures are valid only for the text that was signed.
 */
export class DocumentDraft {
  readonly #read: Draft<{ text: string }>;
  readonly #entered: Draft<{ entries: string[]; filled?: string[] }>;
  /** The values of the fields before anybody changed them. */
  #filled?: string[];
  /** Whether somebody has typed, ticked or chosen something, even if the device has been switched off since. */
  isChanged = false;

  constructor(readonly document: DocumentKey) {
    const now = () => ({ ...document, recordId: currentIdOf(document.recordId) });
    this.#read = new Draft(() => keyOfReadText(now()));
    this.#entered = new Draft(() => keyOfEntries(now()));
  }

  /**
   * Restores the kept entries, and returns the signatures given below the same text. Signatures below another text are deleted.
   */
  async takeUp(text: string, page: Element): Promise<CapturedSignature[]> {
    this.#filled = entriesOf(page);
    const entered = await this.#entered.read();
    const isEntered = !entered || enterAgain(page, entered.entries, entered.filled);
    if (!isEntered) this.#entered.forget();
    this.isChanged = String(entriesOf(page)) !== String(this.#filled);
    const isSame = isEntered && (await this.#read.read())?.text === text;
    const utils = documentUtils();
    const signatures = isSame ? await utils.findSignatures(this.document).catch(() => []) : [];
    if (signatures.length === 0) await utils.clearOrphanSignatures();
    this.#read.writeAtOnce({ text });
    return signatures;
  }

  /** Keeps the present entries. If they can't be read, signatures are deleted, too: they would come back below another text. */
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
