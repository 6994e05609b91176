/*
 * Answers the request for the task list by querying the Task table, at most twice, and passing the
 * rows through withoutTwins.
 */
import { KLOR, type Outcome, withFallback } from "#lib/utils";
import { type Sql, sql } from "#lib/utils/sql";
import { Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { execQuery } from "../utils/query.ts";
import { withoutTwins } from "../utils/sync-data/open-records.ts";
import type { Task } from "./requests.ts";

/** Reads all tasks, even if the org hides their due dates. */
export class GetTasksList extends Operation<"TASKS.GET_TASKS_LIST"> {
  protected override async perform(): Promise<Task[]> {
    // A failed read gives undefined, which leads to a second read that doesn't sort by
    // ActivityDate. An empty list is a valid result and isn't read again.
    const tasks = await withFallback(readTasks(sql`ActivityDate ASC, Subject ASC`), () => undefined);
    return withoutTwins(tasks ?? (await readTasks(sql`Subject ASC`)));
  }

  protected override recover(): false {
    return false;
  }
}

function readTasks(order: Sql): Outcome<Task[]> {
  return execQuery<Task>({ query: sql`SELECT * FROM Task ORDER BY ${order}` });
}

KLOR.Package("com.tarvonel.client.offline.sal.model.tasks.operations").Class("GetTasksList", GetTasksList);
