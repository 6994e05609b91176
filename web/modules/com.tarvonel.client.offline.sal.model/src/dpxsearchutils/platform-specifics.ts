import { BaseObject } from "#lib/api";
import { Deferred, KLOR, type Outcome } from "#lib/utils";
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

  /** The technician is told why a record can't be opened, so nobody else has to hear of it. */
  showRecord(record: RecordToOpen): Outcome<void> {
    KLOR.getLoggingService().getLogger(this.source).info("Performing DPX action => ");
    return Deferred.of(openRecord(this, record)).promise();
  }

  /**
   * Returns the id of the view in which the record opens. Without a view, it tells the technician so and then fails, or
   * with `noAlert`, returns null.
   */
  __getProcessId(
    record: OfflineRecord,
    objectName: string,
    _callback?: unknown,
    noAlert?: boolean,
  ): Outcome<string | null> {
    const answer = async () => (await findView(record, objectName)) ?? (noAlert ? null : refuse());
    return Deferred.of(answer()).promise();
  }

  __getObjectName(recordId: string): string {
    return objectOf(recordId);
  }
}

KLOR.Package("com.tarvonel.client.offline.sal.model.dpxsearch.utils.impl").Class(
  "PlatformSpecifics",
  PlatformSpecifics,
);
