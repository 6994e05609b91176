import { BaseObject } from "#lib/api";
import { KLOR } from "#lib/utils";
import { sql } from "#lib/utils/sql";
import type { Row } from "../tables.ts";
import { getTranslations, getUserInfo, type Translations } from "./colleagues.ts";
import { isTableInDatabase } from "./meta-data/object-maps.ts";
import { logger, readOrRetry } from "./query.ts";

export type { UserInfo } from "./colleagues.ts";

type Tag = Pick<Row<"MobileDeviceTags">, "tag_id" | "value" | "module_id">;

/** Who is signed in, and the texts of the screens in their language. */
export class SystemData extends BaseObject {
  static readonly getUserInfo = getUserInfo;

  /** Passes on the translation service, which is empty before the first sync: screens then use their own texts. */
  static getDisplayTags(request: {
    onSuccess(translations: Translations): void;
    onError?(translations: Translations): void;
  }): void {
    const translations = getTranslations();
    if (!translations.isEmpty() || !isTableInDatabase("MobileDeviceTags")) return void request.onSuccess(translations);
    // missing translations are stored as empty texts, which would leave buttons blank
    readOrRetry<Tag>({ query: sql`SELECT tag_id, value, module_id FROM MobileDeviceTags WHERE value <> ''` })
      .done((tags) => {
        translations.setData(tags);
        request.onSuccess(translations);
      })
      .fail((reason) => {
        logger().error(`getDisplayTags failed:${reason}`);
        request.onError?.(translations);
      });
  }
}

KLOR.Package("com.tarvonel.client.offline.sal.model.utils").Class("SystemData", SystemData);
