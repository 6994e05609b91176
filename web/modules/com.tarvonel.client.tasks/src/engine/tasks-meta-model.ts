/*
 * Keeps the outcome of one read of the tasks, next to the engine that made it. The outcome is
 * fixed at construction, and getData returns that same array, not a copy, or false.
 */
import { BaseObject } from "#lib/api";
import { KLOR } from "#lib/utils";
import type { Task } from "#modules/com.tarvonel.client.offline.sal.model/src/tasksoperations";
import type { DeliveryEngineImpl } from "./delivery-engine.ts";

/** The tasks as they were last read, or false if that failed. */
export class TasksMetaModel extends BaseObject {
  constructor(
    readonly engine: DeliveryEngineImpl,
    private readonly data: Task[] | false,
  ) {
    super();
  }

  initialize(): void {}

  destroy(): void {}

  getData(): Task[] | false {
    return this.data;
  }
}

KLOR.Package("com.tarvonel.client.tasks.engine").Class("TasksMetaModel", TasksMetaModel);
