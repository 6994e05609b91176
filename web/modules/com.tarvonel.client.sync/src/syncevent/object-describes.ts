import type { ObjectDescribe } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import type { SyncEvent } from "./sync-event.ts";
import { StepTables } from "./tables.ts";

/** What the server says of its objects and their layouts. */
export class StepObjectDescribes extends StepTables {
  /** Asks the server; answers null when it refuses. */
  _describeObject(this: SyncEvent, _objectName: string): PromiseLike<ObjectDescribe | null> {
    throw new Error("This layer of the steps is being written");
  }
}
