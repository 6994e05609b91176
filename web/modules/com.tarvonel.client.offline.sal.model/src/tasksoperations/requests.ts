import type { SavedDraft } from "../utils/draft.ts";

/** A task as the device stores it, with all of its columns. */
export interface Task {
  Id: string;
  Subject: string | null;
  /** The due date. */
  ActivityDate: string | null;
  Priority: string | null;
  OwnerId: string | null;
  [column: string]: unknown;
}

/** What a technician types for a task. */
export interface TaskInput {
  description: string;
  /** In the format in which it is stored. */
  date: string;
  priority: string;
}

export interface ListedTask {
  getData(): Task;
}

export interface TaskSave extends TaskInput {
  /** The stored draft of the input, which the save deletes. */
  draft?: SavedDraft;
}

export interface TaskEdit extends TaskSave {
  type: "edit";
  /** The task as it was when the technician opened it, either plain or as a record of a list. */
  record: Task | ListedTask;
}

export type TaskRequest =
  { type: "delete"; recordId: string } | TaskEdit | ({ type: "new"; record?: object } & TaskSave);

declare module "#modules/com.tarvonel.client.mvc/src/api" {
  interface Requests {
    /** Returns false if the tasks can't be read. */
    "TASKS.GET_TASKS_LIST": { ask: object; answer: Task[] | false };
    /** Returns the task as it is stored now. For a deleted task, only the id remains. */
    "TASKS.MANAGE_TASK": { ask: TaskRequest; answer: Pick<Task, "Id"> & Partial<Task> };
  }
}
