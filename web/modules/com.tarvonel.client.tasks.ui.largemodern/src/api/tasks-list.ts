import { html, nothing, type TemplateResult } from "lit-html";
import { DatetimeUtil } from "#lib/datetimeutils";
import type { Task } from "#modules/com.tarvonel.client.offline.sal.model/src/tasksoperations";
import { DeletionOffer } from "#modules/com.tarvonel.client.ui.components.modern/src/controls/deletion-offer";
import { KLORList, KLORModel } from "#modules/com.tarvonel.client.ui.components.modern/src/data";
import { type Defaults, define, type RecordView } from "#toolkit/toolkit";
import { PRIORITIES } from "./priorities.ts";

declare module "#lib/utils" {
  interface Classes {
    "tasks.list": typeof TasksList;
  }
}

/** A task on screen. It keeps all columns of its row, even those that aren't shown. */
export class Tasks extends KLORModel {
  static override readonly fields = ["Id", "Subject", "ActivityDate", "Priority", "OwnerId"];
}

/** The list of tasks. A swipe to the left offers to delete one: "deleterow" (list, index, row element, record). */
export class TasksList extends KLORList {
  static override readonly options: Defaults<TasksList> = {
    ...KLORList.options,
    cls: "klor-list tasks-list",
    itemHeight: null,
    scrollToTopOnRefresh: false,
  };

  protected override readonly __addition = new DeletionOffer(this as unknown as RecordView, {
    row: "tasks-list-row-swiped",
    button: "tasks-list-item-swipe-delete-button",
  });
}

/** The text of a task, without the fields that the org hides from the technician. */
export function taskTemplate(fields: ReadonlySet<string>): (task: Partial<Task>) => TemplateResult {
  return ({ Subject, ActivityDate, Priority }) => {
    const sign = fields.has("Priority") && PRIORITIES[Priority ?? ""];
    return html`
      ${sign ? html`<span class="x-sign tasks-priority ${sign}" role="img" aria-label=${Priority}></span>` : nothing}
      ${fields.has("Subject") ? html`<div class="tasks-subject">${Subject}</div>` : nothing}
      ${fields.has("ActivityDate") ? html`<div class="tasks-date">${dayOf(ActivityDate)}</div>` : nothing}
    `;
  };
}

/** "Nov 10, 2015", or the long date of another language. */
function dayOf(date?: string | null): string {
  return date ? DatetimeUtil.getFormattedDatetime(date, DatetimeUtil.getLocale() === "en" ? "MMM D, YYYY" : "LL") : "";
}

const api = "com.tarvonel.client.tasks.ui.largemodern.api";
define(`${api}.model.Tasks`, "tasks.model", Tasks);
define(`${api}.TasksList`, "tasks.list", TasksList);
