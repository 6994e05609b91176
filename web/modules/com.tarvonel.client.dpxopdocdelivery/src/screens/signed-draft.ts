import type {
  CapturedSignature,
  DocumentKey,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxopdocdeliveryoperations";
import { DocumentUtils } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxopdocdeliveryutils";
import { keyOfReadText } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxopdocdeliveryutils/signatures";
import { Draft } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/draft";
import { currentIdOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";

/** Keeps signatures for when the device goes off before a document is finished. They hold for the text that was signed only. */
export class SignedDraft {
  readonly #draft: Draft<{ text: string }>;

  constructor(readonly document: DocumentKey) {
    this.#draft = new Draft(() => keyOfReadText({ ...document, recordId: currentIdOf(document.recordId) }));
  }

  /** What was signed below the same text. What was signed below another one goes. */
  async takeUp(text: string): Promise<CapturedSignature[]> {
    const isSame = (await this.#draft.read())?.text === text;
    const utils = new DocumentUtils();
    const signatures = isSame ? await utils.findSignatures(this.document).catch(() => []) : [];
    if (signatures.length === 0) await utils.clearOrphanSignatures();
    this.#draft.writeAtOnce({ text });
    return signatures;
  }

  forget(): void {
    this.#draft.forget();
  }
}
