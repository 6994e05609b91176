/*
 * Shows the technician's tasks as a sorted list and opens the dialog to add, change or delete
 * them. When the engine has read the tasks, ready() loads the org's description first, since it
 * decides on the add button, the visible fields and what the dialog may change, and then fills the
 * store behind the list. Saved and deleted tasks are applied to that store directly, without
 * waiting for another read. When a sync stops, the engine is reset.
 */
import { KLOR, withFallback } from "#lib/utils";
import type { Application } from "#modules/com.tarvonel.client.dpxconsole/src/impl/application";
import { syncManager, View } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import type { Task } from "#modules/com.tarvonel.client.offline.sal.model/src/tasksoperations";
import { MetaData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import type {
  DescribedField,
  ObjectDescribe,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";
import { isTableInDatabase } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/object-maps";
import { hasRight } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/rights";
import { currentIdOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import type { DeliveryEngineImpl } from "#modules/com.tarvonel.client.tasks/src/engine";
import { translate, translateWords } from "#toolkit/core/texts";
import { define, type Model } from "#toolkit/toolkit";
import { askToDelete } from "./api/deletion-question.ts";
import { compareTasks } from "./api/task-order.ts";
import type { TasksBoxOptions } from "./api/tasks-box.ts";
import "./api/tasks-box.ts";
import { Tasks, type TasksList, taskTemplate } from "./api/tasks-list.ts";

/** The technician's tasks besides the work orders, with the highest priority first. */
export class TasksView extends View {
  readonly #store = KLOR.create("klor.store", { model: Tasks, sorters: [compareTasks] });
  #list?: TasksList;
  /** The org's description of tasks: which fields the technician may see, and what they may do. */
  #describe?: Readonly<ObjectDescribe>;
  /**
   * Holds the described fields by name. A field that isn't in it is shown neither in the list nor
   * in the dialog.
   */
  #fields: ReadonlyMap<string, DescribedField> = new Map();
  readonly #addButton = {
    xtype: "klor.button",
    itemId: "addTaskButton",
    text: translateWords("+ Add"),
    handler: () => this.#openEditor({ type: "new" }),
  };
  /**
   * Whether the technician has been told that there can't be any tasks: once is enough, although each sync reads them again.
   */
  #isTold = false;

  override get deliveryEngine(): DeliveryEngineImpl {
    return this.getDeliveryEngine() as DeliveryEngineImpl;
  }

  override initialize(): void {
    super.initialize();
    this.bind(syncManager(), "SYNC_STOPPED", () => this.deliveryEngine.reset());
  }

  /** Runs each time the engine has read the tasks. */
  override async ready(): Promise<void> {
    // A failure becomes undefined here, and the next steps tell its two causes apart: with a Task
    // table in the database the description ought to exist, so the technician is told; without
    // one, tasks are simply not meant for this technician.
    const describe = await withFallback(MetaData.describeObject({ objectName: "Task" }), () => undefined);
    if (this.isDestroyed) return;
    if (!describe) return isTableInDatabase("Task") ? this.#tellWithoutDescribe() : this.#showHidden();
    this.#describe = describe;
    this.#fields = new Map(describe.fields.map((field) => [field.name, field]));
    // Only an explicit false takes the add button away; a description that says nothing about it
    // permits adding.
    const mayAdd = describe["createable"] !== false;
    this.setViewInfo({
      windowTitle: translateWords("Tasks"),
      subTitle: "",
      hideContextMenu: !mayAdd,
      rightItem: mayAdd ? this.#addButton : undefined,
    });
    const tasks = this.deliveryEngine.getMetaModel()?.getData();
    // If the engine has no tasks at hand, a loaded store keeps its rows. One that was never loaded
    // gets an empty array.
    if (tasks || !this.#store.isLoaded) this.#store.setData(tasks || []);
    // The list is created once and kept, as this method runs again after later reads. Its template
    // is set each time, because the visible fields may have changed.
    this.#list ??= this.#createList();
    this.#list.setItemTpl(taskTemplate(new Set(this.#fields.keys())));
  }

  /** Some technicians, such as subcontractors, have no tasks. That isn't an error. */
  #showHidden(): void {
    this.setViewInfo({ windowTitle: translateWords("Tasks"), subTitle: "", hideContextMenu: true });
    // Clears rows that an earlier read may have left.
    this.#store.setData([]);
    this.#list ??= this.#createList(translateWords("Only the office can see tasks."));
  }

  async #tellWithoutDescribe(): Promise<void> {
    if (this.#isTold) return;
    // Set before the dialog is awaited, so a second run in the meantime doesn't open another.
    this.#isTold = true;
    const reason = "Failed describeObject for Tasks, maybe needs a config sync or permission changes?";
    KLOR.getLoggingService().getLogger("TasksView").warning(reason);
    const ok = { itemId: "OK", text: translate("TAG0077", "OK"), cls: "x-main-button" };
    await KLOR.Msg.confirm({
      title: translateWords("Error"),
      text: translateWords("Failed Object Describe for Tasks. Please check Tarvonel configuration."),
      buttons: [ok],
    });
  }

  #createList(emptyText = translateWords("No tasks found. Try adding new task.")): TasksList {
    const list = this.add<TasksList>({
      xtype: "tasks.list",
      itemId: "list",
      ariaLabel: translateWords("Tasks"),
      emptyText,
      store: this.#store,
    });
    list.on("itemtap", (_list, _index, _row, record: Model) => this.#openEditor({ type: "edit", record }));
    list.on("deleterow", (_list, _index, _row, record: Model) => void this.#delete(record));
    return list;
  }

  /**
   * Turns the org's rights into settings of the dialog. A field that can't be updated is disabled
   * when a task is edited, but left out when one is added. If Subject isn't updateable, for
   * example, an existing task shows it read-only and a new one has no such input.
   */
  #openEditor(task: Pick<TasksBoxOptions, "type" | "record">): void {
    // A new task has no id yet, so the right is asked for without one. If it is denied, the three
    // fields are all closed.
    const isOpen = hasRight("updateable", task.record?.get("Id") as string | undefined, this.#describe);
    const closed = ["ActivityDate", "Subject", "Priority"].filter((name) => {
      return !isOpen || !this.#fields.get(name)?.["updateable"];
    });
    const isHidden = (name: string) => !this.#fields.has(name) || (task.type === "new" && closed.includes(name));
    // A length that is missing, zero or not a number becomes undefined, which sets no limit.
    const settings: TasksBoxOptions = {
      ...task,
      saveButtonHandler: (saved) => this.#show(saved, task.record),
      deleteButtonHandler: (record) => this.#remove(record),
      isActivityDateHidden: isHidden("ActivityDate"),
      isSubjectHidden: isHidden("Subject"),
      isPriorityHidden: isHidden("Priority"),
      closed,
      subjectLength: Number(this.#fields.get("Subject")?.["length"]) || undefined,
    };
    KLOR.create("tasks.tasksbox", settings).show();
  }

  /**
   * Serves the swipe in the list. The dialog sends its own request and calls #remove through its
   * handler, so both ways end there.
   */
  async #delete(record: Model): Promise<void> {
    if (!(await askToDelete())) return;
    const ask = { type: "delete" as const, recordId: String(record.get("Id")) };
    const application = KLOR.getCurrentApplication<Application>()!;
    const answer = await withFallback(request(application, "TASKS.MANAGE_TASK", ask), () => undefined);
    // The row goes only after the request has succeeded; a failure leaves it in the list.
    if (answer) this.#remove(record);
  }

  /**
   * Takes over a stored task. An edited one is looked up by the id it was opened with, a new one
   * by the id it was saved under; if no row is found, one is added.
   */
  #show(saved: Partial<Task>, opened?: Model): void {
    if (this.isDestroyed) return;
    const known = this.#find(opened?.get("Id") ?? saved.Id);
    known?.set(saved);
    const shown = known ?? this.#store.add(saved)[0]!;
    // Changed values don't move a row by themselves: a task raised from Low to High has to be
    // sorted to its new place.
    this.#store.sort([compareTasks]);
    // The index is looked up inside the callback, so it is the one that holds when the focus is
    // set.
    KLOR.doLater(() => this.#list?.focusRow(this.#store.indexOf(shown))); // once the dialog has closed
  }

  /**
   * The record may come from a dialog opened before the list was read again, so the row now in the
   * store is removed instead of the one passed in.
   */
  #remove(record: Model): void {
    const shown = this.#find(record.get("Id"));
    if (shown) this.#store.remove(shown);
  }

  /** While the task was open, a sync may have read the list again, and given the task the server's id. */
  #find(id: unknown): Model | undefined {
    // The id as given is tried first. If no row has it, the id that the record goes by now is
    // tried, so a task opened under a local id is still found.
    return this.#store.getById(id) ?? this.#store.getById(currentIdOf(String(id)));
  }
}

define("com.tarvonel.client.tasks.ui.largemodern.view.View", "dpx.tasks.view", TasksView);
