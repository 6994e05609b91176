import { DatetimeUtil } from "#lib/datetimeutils";
import { createGuard, KLOR, withFallback } from "#lib/utils";
import type { Application } from "#modules/com.tarvonel.client.dpxconsole/src/impl/application";
import { confirmCancel } from "#modules/com.tarvonel.client.dpxconsole/src/screens/discard-question";
import { type Answer, request } from "#modules/com.tarvonel.client.mvc/src/api";
import type { Task, TaskInput, TaskRequest } from "#modules/com.tarvonel.client.offline.sal.model/src/tasksoperations";
import { Draft } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/draft";
import { currentIdOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import {
  type KLORCalendarPanel,
  KLORPicker,
  type KLORRadioGroup,
  type KLORTextAreaField,
} from "#modules/com.tarvonel.client.ui.components.modern/src/form";
import { translate, translateWords } from "#toolkit/core/texts";
import { type Defaults, define, type Item, type Model, type PickerOptions, viewport } from "#toolkit/toolkit";
import { askToDelete } from "./deletion-question.ts";
import { PRIORITIES } from "./priorities.ts";

declare module "#lib/utils" {
  interface Classes {
    "tasks.tasksbox": typeof TasksBox;
  }
}

export interface TasksBoxOptions extends PickerOptions {
  type?: "new" | "edit";
  /** The task to edit. */
  record?: Model;
  /** Called with the task as it has been stored. */
  saveButtonHandler?(task: Answer<"TASKS.MANAGE_TASK">): void;
  deleteButtonHandler?(record: Model): void;
  isActivityDateHidden?: boolean;
  isSubjectHidden?: boolean;
  isPriorityHidden?: boolean;
  /** Fields that the technician may only read: the org would never receive a change. */
  closed?: readonly string[];
  subjectLength?: number;
}

/** The dialog in which a technician writes, changes or deletes a task. It stays open until that is stored. */
export class TasksBox extends KLORPicker<TasksBoxOptions> {
  static override readonly options: Defaults<TasksBox> = { ...KLORPicker.options, cls: "x-picker tasks-box" };

  /** The task as it was when the dialog opened: since then, a sync may have changed the one in the list. */
  readonly #task = { ...this.__settings.record?.getData() } as Partial<Task>;
  /** The technician's unsaved changes. */
  readonly #draft = new Draft<Partial<TaskInput>>(() => `TASK.${currentIdOf(this.#task.Id ?? "new")}`);
  /** The initial values of the fields. */
  #start!: TaskInput;
  readonly #alone = createGuard();

  override initialize(): void {
    viewport().add(this);
    this.setToolbar(this.#header());
    this.add(this.#fields());
    super.initialize();
    this.on("show", () => this.#letType(), undefined, { own: true });
    this.#start = this.#read();
    void this.#takeUpDraft();
  }

  async #takeUpDraft(): Promise<void> {
    const write = () => this.#draft.write(() => (this.isDestroyed ? undefined : this.#changes));
    this.element.addEventListener("input", write, { signal: this.__lifetime });
    for (const field of [this.#day, this.#priority]) field?.on("change", write);
    const draft = await this.#draft.read();
    if (draft && !this.isDestroyed && Object.keys(this.#changes).length === 0) this.#fill(draft);
  }

  get #changes(): Partial<TaskInput> {
    const input = Object.entries(this.#read());
    return Object.fromEntries(input.filter(([name, value]) => value !== this.#start[name as keyof TaskInput]));
  }

  #fill({ description, date, priority }: Partial<TaskInput>): void {
    if (description !== undefined) this.#text?.setValue(description);
    if (date !== undefined) this.#day?.setValue(DatetimeUtil.parseDateOnly(date));
    if (priority !== undefined) this.#priority?.setValue(priority);
  }

  get #text(): KLORTextAreaField | undefined {
    return this.down<KLORTextAreaField>("#description");
  }

  get #day(): KLORCalendarPanel | undefined {
    return this.down<KLORCalendarPanel>("#date");
  }

  get #priority(): KLORRadioGroup | undefined {
    return this.down<KLORRadioGroup>("#priority");
  }

  /** On a laptop, lets the technician type a new task at once. On a tablet, the on-screen keyboard would cover the dialog. */
  #letType(): void {
    if (this.#isNew && KLOR.getClient().isLaptop()) this.#text?.focus();
  }

  get #isNew(): boolean {
    return this.__settings.type !== "edit";
  }

  #header(): Item {
    const [leave, finish] = [translateWords("Cancel"), translateWords("Save")];
    return {
      xtype: "klor.headerbar",
      docked: "top",
      cls: "dpxevent-edit-dialog-headerbar",
      leftItem: {
        xtype: "klor.button",
        cls: "dpxevent-edit-dialog-cancel",
        text: leave,
        handler: () => this.#leave(),
      },
      centerItem: {
        xtype: "klor.label",
        cls: "dpxevent-edit-dialog-title",
        text: this.#isNew ? translateWords("New Task") : translateWords("Edit Task"),
      },
      rightItem: {
        xtype: "klor.button",
        cls: "dpxevent-edit-dialog-save x-main-button",
        text: finish,
        handler: () => void this.save(),
      },
    } as Item;
  }

  #fields(): Item[] {
    const { isActivityDateHidden, isSubjectHidden, isPriorityHidden } = this.__settings;
    return [
      ...(isActivityDateHidden ? [] : [this.#calendar()]),
      ...(isSubjectHidden ? [] : [this.#description()]),
      ...(isPriorityHidden ? [] : [this.#priorities()]),
      ...(this.#isNew ? [] : [this.#deleteButton()]),
    ];
  }

  #calendar(): Item {
    const day = this.#task.ActivityDate || DatetimeUtil.getCurrentDatetime(DatetimeUtil.getSaveFormat("date"));
    return {
      xtype: "klor.field.calendar",
      itemId: "date",
      value: DatetimeUtil.parseDateOnly(day),
      disabled: this.#isClosed("ActivityDate"),
    };
  }

  #description(): Item {
    return {
      xtype: "klor.field.textarea",
      itemId: "description",
      label: translateWords("Description"),
      labelAlign: "top",
      value: this.#task.Subject ?? "",
      maxLength: this.__settings.subjectLength,
      enableBarcode: false,
      clearIcon: false,
      disabled: this.#isClosed("Subject"),
    };
  }

  #priorities(): Item {
    return {
      xtype: "klor.field.radiogroup",
      itemId: "priority",
      cls: "tasks-priorities",
      title: translateWords("Priority"),
      layout: "hbox",
      items: Object.keys(PRIORITIES)
        .toReversed()
        .map((value) => ({ xtype: "klor.field.radio", label: translateWords(value), value })),
      value: this.#task.Priority || "Normal",
      disabled: this.#isClosed("Priority"),
    };
  }

  #isClosed(name: string): boolean {
    return this.__settings.closed?.includes(name) ?? false;
  }

  #deleteButton(): Item {
    return {
      xtype: "klor.button",
      cls: "x-danger-button",
      iconCls: "icon-trashcan",
      text: translateWords("Delete Task"),
      handler: () => void this.__delete(),
    } as Item;
  }

  async save(): Promise<void> {
    return this.#alone(async () => {
      const input = this.#read();
      if (!input.description.trim()) return tellWithoutDescription();
      const ask = {
        type: this.#isNew ? "new" : "edit",
        record: this.#task,
        draft: this.#draft,
        ...input,
      } as TaskRequest;
      this.#draft.writeWaiting(); // the device may go off during the save
      await this.#send(ask, (task) => this.__settings.saveButtonHandler?.(task));
    });
  }

  async __delete(): Promise<void> {
    return this.#alone(async () => {
      if (!(await askToDelete())) return;
      const { record, deleteButtonHandler } = this.__settings;
      await this.#send({ type: "delete", recordId: this.#task.Id! }, () => deleteButtonHandler?.(record!));
    });
  }

  /** Fields that aren't shown keep their values, and so does a priority that only the org knows. */
  #read(): TaskInput {
    const { Subject, ActivityDate, Priority } = this.#task;
    const day = this.#isClosed("ActivityDate") ? undefined : this.#day?.getValue(); // it shows today where there is none
    return {
      description: String(this.#text?.getValue() ?? Subject ?? ""),
      date: day ? DatetimeUtil.getFormattedDatetime(day, DatetimeUtil.getSaveFormat("date")) : (ActivityDate ?? ""),
      priority: String(this.#priority?.getValue() || (Priority ?? "")),
    };
  }

  /**
   * Closes the dialog when the request has succeeded. After a failure, which the technician has been told of, all input is
   * still there. Until then the dialog is covered, since nothing typed now would be saved.
   */
  async #send(ask: TaskRequest, tell: (task: Answer<"TASKS.MANAGE_TASK">) => void): Promise<void> {
    const application = KLOR.getCurrentApplication<Application>()!;
    this.setMasked({});
    const answer = await withFallback(request(application, "TASKS.MANAGE_TASK", ask), () => undefined);
    if (!answer) return this.setMasked(false);
    this.#draft.forget();
    tell(answer);
    this.destroy();
  }

  /** Asks before unsaved input is lost: the back key and Escape are easily pressed by mistake. */
  override cancel(): void {
    void this.#alone(async () => {
      const isTyped = Object.keys(this.#changes).length > 0;
      if (!isTyped || (await confirmCancel()) === "DISCARD") this.#leave();
    });
  }

  #leave(): void {
    this.#draft.forget();
    super.cancel();
    this.destroy();
  }
}

async function tellWithoutDescription(): Promise<void> {
  const ok = { itemId: "OK", text: translate("IPAD011_TAG002", "Ok"), cls: "x-main-button" };
  await KLOR.Msg.alert({ text: translateWords("A description is required to save a task"), buttons: [ok] });
}

define("com.tarvonel.client.tasks.ui.largemodern.api.TasksBox", "tasks.tasksbox", TasksBox);
