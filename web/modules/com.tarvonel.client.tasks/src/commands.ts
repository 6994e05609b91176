/** The commands for the requests about tasks. Each only passes its request on to its operation. */
import { KLOR } from "#lib/utils";
import { relay, tellCaller } from "#modules/com.tarvonel.client.mvc/src/api";
import type {} from "#modules/com.tarvonel.client.offline.sal.model/src/tasksoperations";

const commands = KLOR.Package("com.tarvonel.client.tasks.commands");
commands.Class("GetTasksList", relay("TASKS.GET_TASKS_LIST"));
commands.Class("ManageTask", relay("TASKS.MANAGE_TASK"));

KLOR.Package("com.tarvonel.client.tasks.responders").Class(
  "GetTasksListResponder",
  tellCaller("onGetTasksListCompleted"),
);
