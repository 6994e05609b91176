import { KLOR } from "#lib/utils";
import { Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { explorer } from "../explorer.ts";
import type { DisplayTag } from "../requests.ts";
import { explorerSync } from "../sync-service.ts";

/** Reads the screen's texts in the technician's language. If the technician has changed, they are fetched first. */
export class GetTranslations extends Operation<"ASTERWELL.GET_TRANSLATIONS"> {
  protected override async perform(): Promise<DisplayTag[]> {
    const sync = explorerSync();
    return sync.getTranslations(!explorer().isAppEmbedded() && (await sync.hasUserChanged()));
  }

  protected override recover(): DisplayTag[] {
    return [];
  }
}

const operations = KLOR.Package("com.tarvonel.client.asterwell.offline.model.operations");
operations.Class("GetTranslations", GetTranslations);
