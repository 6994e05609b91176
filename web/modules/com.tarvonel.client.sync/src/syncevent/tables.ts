import { StepChangeLog } from "./change-log.ts";
import type { SyncEvent } from "./sync-event.ts";

const PENDING = "This layer of the steps is being written";

/** The tables that a step writes: live ones, and the copies that take their places when the run ends. */
export class StepTables extends StepChangeLog {
  _getTempTableName(table: string): string {
    return `TEMP__${table}`;
  }

  /** Whether this run has created the copy of the table. */
  _tempTableCreated(_table: string): boolean {
    throw new Error(PENDING);
  }

  /** Answers the name of the copy. */
  _ensureTempTableExists(this: SyncEvent, _table: string): PromiseLike<string> {
    throw new Error(PENDING);
  }

  /** Answers the name of the object's live table, or nothing when the object cannot be described. */
  _ensureSObjectTableExists(this: SyncEvent, _objectName: string): PromiseLike<string | undefined> {
    throw new Error(PENDING);
  }

  /** Answers the name of the copy, or nothing when the object cannot be described. */
  _ensureSObjectTempTableExists(this: SyncEvent, _objectName: string): PromiseLike<string | undefined> {
    throw new Error(PENDING);
  }

  /** The end of the run, on its last step: the copies take their places. */
  cleanUp(this: SyncEvent): PromiseLike<void> {
    throw new Error(PENDING);
  }
}
