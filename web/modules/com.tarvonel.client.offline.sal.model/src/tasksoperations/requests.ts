/** A task as the device stores it, with every column that it has. */
export interface Task {
  Id: string;
  Subject: string | null;
  /** The day on which it is due. */
  ActivityDate: string | null;
  Priority: string | null;
  OwnerId: string | null;
  [column: string]: unknown;
}

/** What a technician types for a task. */
export interface TaskInput {
  description: string;
  /** In storage form. */
  date: string;
  priority: string;
}

export interface ListedTask {
  getData(): Task;
}

export interface TaskEdit extends TaskInput {
  type: "edit";
  /** The task as it was when the technician opened it; also as the record of a list. */
  record: Task | ListedTask;
}

export type TaskRequest =
  { type: "delete"; recordId: string } | TaskEdit | ({ type: "new"; record?: object } & TaskInput);

declare module "#modules/com.tarvonel.client.mvc/src/api" {
  interface Requests {
    /** Answers false when the tasks can't be read. */
    "TASKS.GET_TASKS_LIST": { ask: object; answer: Task[] | false };
    /** Answers with the task as it is stored now; of a deleted one only the id remains. */
    "TASKS.MANAGE_TASK": { ask: TaskRequest; answer: Pick<Task, "Id"> & Partial<Task> };
  }
}
