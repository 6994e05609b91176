/*
 * Answers a settings request with the rows of MobileDeviceSettings as key and value pairs, in
 * rowid order. The question is ignored, so no filter by module applies.
 */
import { KLOR } from "#lib/utils";
import { sql } from "#lib/utils/sql";
import { type Answer, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { logger } from "./logger.ts";
import { readOrRetry } from "./query.ts";

type Settings = Answer<"DPXDELIVERY.RETRIEVE_SETTINGS">;

/** Returns all settings of the org, whichever module asks for them. */
export class RetrieveSettings extends Operation<"DPXDELIVERY.RETRIEVE_SETTINGS"> {
  protected override async perform(): Promise<Settings> {
    const query = sql`SELECT setting_id AS key, value FROM MobileDeviceSettings ORDER BY rowid`;
    return { stringMap: await readOrRetry<Settings["stringMap"][number]>({ query }) };
  }

  /**
   * A failed read is answered with an empty list, which the asking page can't tell from a device
   * without settings.
   */
  protected override recover(reason: unknown): Settings {
    logger().error(`RetrieveSettings failed: ${reason}`);
    return { stringMap: [] };
  }
}

KLOR.Package("com.tarvonel.client.offline.sal.model.dpxdelivery.operations").Class(
  "RetrieveSettings",
  RetrieveSettings,
);
