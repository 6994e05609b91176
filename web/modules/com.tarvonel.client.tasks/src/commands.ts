/** Each request about tasks with its command. They need nothing but their operations. */
import { KLOR } from "#lib/utils";
import { relay } from "#modules/com.tarvonel.client.mvc/src/api";
import type {} from "#modules/com.tarvonel.client.offline.sal.model/src/tasksoperations";

const commands = KLOR.Package("com.tarvonel.client.tasks.commands");
commands.Class("GetTasksList", relay("TASKS.GET_TASKS_LIST"));
commands.Class("ManageTask", relay("TASKS.MANAGE_TASK"));
