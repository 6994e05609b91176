/** Lists and changes the technician's own tasks: package "com.tarvonel.client.offline.sal.model.tasks.operations". */
export * from "./tasksoperations/get-tasks-list.ts";
export * from "./tasksoperations/manage-task.ts";
export type * from "./tasksoperations/requests.ts";
