/*
 * Both extensions act only when the sync type is INITIAL or CONFIG, and both end by refilling the
 * metadata caches. One does nothing else. The other first replaces the SFObjectField rows of the
 * tables that its caller names, using the descriptions in TEMP__SFObjectDescribe. If that fails,
 * it marks the caller's step as failed instead of throwing.
 */
import type { ExtensionParameters } from "#lib/api";
import { KLOR } from "#lib/utils";
import { sql } from "#lib/utils/sql";
import type { Row } from "#modules/com.tarvonel.client.offline.sal.model/src/tables";
import type { ObjectDescribe } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { refillMetadataCaches } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/metadata-caches";
import { execQuery, runAsOne } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import { deleteFrom, insertInto } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import type { SyncManager } from "../api.ts";
import { fieldRows } from "../sqlschema.ts";
import type { SyncStep } from "../sync-step.ts";
import { AbstractExtension } from "./abstract-extension.ts";

type FieldsWanted = ExtensionParameters & { tables?: string[]; syncEvent?: SyncStep };

/** Refreshes what the page knows about objects and their fields after a new configuration. */
export class DPXObjectFieldExtension extends AbstractExtension {
  override async perform(manager: unknown): Promise<void> {
    if (bringsConfiguration(manager)) await refillMetadataCaches(this);
  }
}

/** Writes the fields of some objects right away, for steps that need them before the run ends. */
export class SFObjectFieldPopulateExtension extends AbstractExtension {
  override async perform(manager: unknown, { tables = [], syncEvent }: FieldsWanted = {}) {
    if (!bringsConfiguration(manager)) return;
    try {
      await this.#rewriteFields(tables);
    } catch (error) {
      const text = `SERIOUS ERROR IN DPXObjectFieldExtension inserting into SFObjectField: ${error}`;
      KLOR.getLoggingService().getLogger("SYNC-EXT-DPXObjectField").error(text);
      syncEvent?._fail(); // otherwise the device would never get the records that these fields refer to
    }
    await refillMetadataCaches(this);
  }

  async #rewriteFields(tables: string[]): Promise<void> {
    // Read before the old rows are deleted, so new numbers start above theirs as well. MAX gives
    // null for an empty table, and counting then starts at 1.
    const [highest] = await execQuery<{ number: number | null }>({
      query: sql`SELECT MAX(local_id) AS number FROM SFObjectField`,
    });
    const describes = await execQuery<Row<"SFObjectDescribe">>({
      query: sql`SELECT * FROM TEMP__SFObjectDescribe WHERE object_name IN (${tables})`,
    });
    let next = (highest?.number ?? 0) + 1;
    const rows = describes.flatMap(({ object_name, object_describe }) => {
      const fields = fieldRows(object_name, KLOR.toObject<ObjectDescribe>(object_describe), next);
      // Moves on by the number of rows just made, so that objects don't share numbers. With a
      // highest local_id of 40 and objects of 3 and 2 fields, the first starts at 41, the second
      // at 44.
      next += fields.length;
      return fields;
    });
    // Deletes for all the given tables, even one without a description, which then ends up with no
    // field rows. The deletion has to come before the inserts, or it would remove the new rows
    // too.
    const outdated = deleteFrom("SFObjectField", { object_api_name: tables });
    await runAsOne([outdated, ...rows.map((row) => insertInto("SFObjectField", row))]);
  }
}

/**
 * A manager without a sync type counts as bringing no configuration.
 */
function bringsConfiguration(manager: unknown): boolean {
  return ["INITIAL", "CONFIG"].includes((manager as SyncManager).getSyncType() ?? "");
}

const extensions = KLOR.Package("com.tarvonel.client.offline.sal.model.sync.extensions");
extensions.Class("DPXObjectFieldExtension", DPXObjectFieldExtension);
extensions.Class("SFObjectFieldPopulateExtension", SFObjectFieldPopulateExtension);
