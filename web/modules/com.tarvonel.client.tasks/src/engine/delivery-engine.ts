/*
 * Fetches the task list by request and turns the answer into a model for the screen. A request
 * that fails is turned into false rather than an exception, so the rest of the path has one shape
 * to deal with: tasks or false. Either way a new model replaces the old one before the base
 * engine's own run goes on.
 */
import { KLOR, withFallback } from "#lib/utils";
import { declareEventBus, type EngineOptions, FeatureEngine } from "#modules/com.tarvonel.client.dpxconsole/src/api";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import type { Task } from "#modules/com.tarvonel.client.offline.sal.model/src/tasksoperations";
import { isTableInDatabase } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/object-maps";
import { translateWords } from "#toolkit/core/texts";
import { TasksMetaModel } from "./tasks-meta-model.ts";

const TasksEngineEventBus = declareEventBus("com.tarvonel.client.tasks.impl", "TasksEngineEventBus");

/** Reads the technician's tasks, and tells the screen each time it has done so. */
export class DeliveryEngineImpl extends FeatureEngine {
  protected override readonly viewName = "TASKS.VIEW";
  protected override readonly busClass = TasksEngineEventBus;
  #metaModel?: TasksMetaModel;

  getMetaModel(): TasksMetaModel | undefined {
    return this.#metaModel;
  }

  override async run(options: EngineOptions = {}): Promise<void> {
    this.options = options;
    this.onGetTasksListCompleted(await withFallback(request(this, "TASKS.GET_TASKS_LIST", {}), () => false as const));
  }

  /**
   * An empty list is truthy and so counts as a successful read. False goes into the model too, and
   * the failure is told just when the Task table exists.
   */
  onGetTasksListCompleted(data: Task[] | false): void {
    // without the table, the screen says that the office hides tasks
    if (!data && isTableInDatabase("Task")) {
      this.tellFailure(translateWords("The tasks could not be read. The list may not show all of them."));
    }
    // Has to come before super.run, so that what the base run sets off finds the new model. A
    // model fetched earlier keeps its old data.
    this.#metaModel = TasksMetaModel.create(this, data);
    super.run(this.options);
  }
}

KLOR.Package("com.tarvonel.client.tasks.engine").Class("DeliveryEngineImpl", DeliveryEngineImpl);
