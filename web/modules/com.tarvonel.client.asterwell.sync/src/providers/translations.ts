/*
 * Asks the org for all texts in one request and turns the answer into the statements that fill
 * Translations and MobileDeviceTags. perform has to run before cleanup, which builds its
 * statements from the texts left in #texts.
 */
import { KLOR } from "#lib/utils";
import type { Sql } from "#lib/utils/sql";
import { SQLSchema } from "#modules/com.tarvonel.client.offline.sal.model/src/sqlschema";
import { batchesOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/batches";
import { creatingAnew } from "../own-tables.ts";
import { SyncProvider } from "./sync-provider.ts";

/** Downloads the explorer's texts in the technician's language. */
export class TranslationProvider extends SyncProvider {
  protected readonly messages = {
    beforerun: "Getting translations",
    success: "Translations sync finished successfully",
  };

  #texts: { Key: string; Text: string }[] = [];

  protected async perform(): Promise<void> {
    this.#texts = await this.sync.askService("getTranslations");
    // Failing here keeps cleanup from mapping something that isn't a list; the service's own fetch
    // then leaves the stored texts as they are.
    if (!Array.isArray(this.#texts)) throw new Error("The org has sent no texts");
  }

  override cleanup(): Sql[] {
    // Renames the properties for the second table: Key becomes tag_id and Text becomes value.
    const tags = this.#texts.map(({ Key, Text }) => ({ module_id: "", tag_id: Key, value: Text }));
    return [
      ...creatingAnew("Translations"),
      ...batchesOf(this.#texts).map((rows) => SQLSchema.getInsertQuery("Translations", rows, true)),
      ...creatingAnew("MobileDeviceTags"),
      ...batchesOf(tags).map((rows) => SQLSchema.getInsertQuery("MobileDeviceTags", rows, true)),
    ];
  }
}

KLOR.Package("com.tarvonel.client.asterwell.sync.service.impl").Class("TranslationProvider", TranslationProvider);
