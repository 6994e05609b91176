import { BaseObject } from "#lib/api";
import { KLOR } from "#lib/utils";
import type { OfflineRecord } from "../utils.ts";
import { findView, objectOf, openRecord, type RecordToOpen, refuse } from "./record-views.ts";

declare module "#lib/core" {
  interface Services {
    "com.tarvonel.client.dpxsearch.platformspecifics": PlatformSpecifics;
  }
}

/**
 * Opens records for all screens. The result, which also comes after a failure, tells the caller that the technician can
 * tap again.
 */
export class PlatformSpecifics extends BaseObject {
  protected readonly source: string = "DPXSearch : PlatformSpecifics";

  async showRecord(record: RecordToOpen): Promise<void> {
    KLOR.getLoggingService().getLogger(this.source).info("Performing DPX action => ");
    await openRecord(record);
  }

  /**
   * Returns the id of the view in which the record opens. Without a view, it tells the technician so and then fails, or
   * with `noAlert`, returns null.
   */
  async __getProcessId(
    record: OfflineRecord,
    objectName: string,
    _callback?: unknown,
    noAlert?: boolean,
  ): Promise<string | null> {
    return (await findView(record, objectName)) ?? (noAlert ? null : refuse());
  }

  __getObjectName(recordId: string): string {
    return objectOf(recordId);
  }
}

KLOR.Package("com.tarvonel.client.offline.sal.model.dpxsearch.utils.impl").Class(
  "PlatformSpecifics",
  PlatformSpecifics,
);
