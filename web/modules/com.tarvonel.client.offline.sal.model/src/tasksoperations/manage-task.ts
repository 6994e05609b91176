import { KLOR, withFallback } from "#lib/utils";
import { type Answer, type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { translateWords } from "#toolkit/core/texts";
import { getConsole, getUserInfo } from "../utils/colleagues.ts";
import type { RecordData } from "../utils/data/writing/column-values.ts";
import type { StoredRow } from "../utils/data/writing/compare-rows.ts";
import { deleteRecord } from "../utils/data/writing/delete-record.ts";
import { writeTyped } from "../utils/data/writing/write-together.ts";
import { mayDelete } from "../utils/meta-data/rights.ts";
import { execQuery } from "../utils/query.ts";
import { rememberRow } from "../utils/records/row-as-read.ts";
import { selectFrom } from "../utils/statements.ts";
import { type Changes, writeSyncRecords } from "../utils/sync-data/change-log.ts";
import { allIdsOf } from "../utils/sync-data/open-records.ts";
import type { ListedTask, Task, TaskEdit, TaskInput, TaskSave } from "./requests.ts";

type Name = "TASKS.MANAGE_TASK";

/** A failure whose reason is shown to the technician. */
class Refusal extends Error {}

/** Creates, changes or deletes a task. The technician owns the tasks that they create. */
export class ManageTask extends Operation<Name> {
  protected override async perform(request: Ask<Name>): Promise<Answer<Name>> {
    if (request.type === "delete") return remove(request.recordId);
    return write(request.type === "edit" ? await edit(request) : fieldsOf(request), request.draft);
  }

  /** After a failure, the screen stays as it is, with everything that was typed. */
  protected override recover(reason: unknown, { type }: Ask<Name>): never {
    const failure = type === "delete" ? "deleteRecord on Task failed!" : "Create/Update Task Failed!";
    alert(reason instanceof Refusal ? reason.message : failure);
    throw reason;
  }
}

async function write(task: RecordData, draft: TaskSave["draft"]): Promise<Answer<Name>> {
  await logChanges(await writeTyped({ data: task, type: "Task" }, draft));
  const { attributes: _, ...stored } = task;
  return stored as Task;
}

async function remove(recordId: string): Promise<Answer<Name>> {
  if (!(await mayDelete(recordId))) throw new Refusal(translateWords("Only the office can delete this."));
  const change = await deleteRecord({ Id: recordId });
  void logChanges({ deleteRecords: [change] }); // the list doesn't have to wait for this
  return change as Answer<Name>;
}

/** Returns the stored task with the technician's changes. The office may have changed the task while it was open here. */
async function edit({ record: opened, ...input }: TaskEdit): Promise<RecordData> {
  const record = isListed(opened) ? opened.getData() : opened;
  const stored = await readTask(record);
  const { OwnerId, ...fields } = fieldsOf(input);
  const changes = Object.entries(fields).filter(
    ([field, value]) => value !== undefined && value !== (record[field] ?? ""),
  );
  const task = { ...stored, ...Object.fromEntries(changes), OwnerId, attributes: {} };
  const seen = changes.map(([field]) => [field, record[field] ?? ""]);
  rememberRow(task, {
    ...stored,
    ...Object.fromEntries(seen),
    LastModifiedDate: record["LastModifiedDate"],
  } as StoredRow);
  return task;
}

function isListed(task: Task | ListedTask): task is ListedTask {
  return typeof task.getData === "function";
}

/**
 * Reads the task from the database. If that fails, the list's copy is used instead. Fails if the task is gone: one that
 * the office has deleted must not come back.
 */
async function readTask(record: Task): Promise<Task> {
  const query = selectFrom("Task", { Id: allIdsOf(record.Id) });
  const [stored] = await withFallback(execQuery<Task>({ query }), () => [record]);
  if (!stored) throw new Error(`The task ${record.Id} is no longer there`);
  return stored;
}

function fieldsOf({ description, date, priority }: TaskInput) {
  return { Subject: description, ActivityDate: date, Priority: priority, OwnerId: getUserInfo().UserId };
}

/**
 * Logs the changes, which the synchronizer may upload at once. If the log can't be written now, the note that the write
 * has left makes up for it later.
 */
async function logChanges(changes: Changes): Promise<void> {
  const synchronizer = getConsole()?.getSyncImpl?.();
  synchronizer?.onSaveStarted();
  await withFallback(writeSyncRecords(changes), () => {});
  synchronizer?.onSaveCompleted();
}

KLOR.Package("com.tarvonel.client.offline.sal.model.tasks.operations").Class("ManageTask", ManageTask);
