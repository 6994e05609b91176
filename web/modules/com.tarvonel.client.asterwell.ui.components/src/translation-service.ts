import { translate } from "#modules/com.tarvonel.client.asterwell.utils/src/translation";
import { TranslationService, WITHOUT_TAG } from "#toolkit/core/texts";

/** Gives widgets and rules, which other applications have too, the explorer's texts. */
export class ExplorerTranslationService extends TranslationService {
  override getDictionary(_name: string) {
    return { T: (tag: string, text = "") => translate(tag === WITHOUT_TAG ? text : tag, text) };
  }
}
