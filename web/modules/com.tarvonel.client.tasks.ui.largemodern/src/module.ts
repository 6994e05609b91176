/** The screen of tasks on tablets and laptops. */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import { addStyles } from "#toolkit/theme/styles";
import "./tasks-view.ts";
import tasks from "./tasks.css?inline";

class Module extends ModuleActivator {
  override initialize(): void {
    addStyles(tasks);
  }
}

KLOR.Package("com.tarvonel.client.tasks.ui.largemodern.impl").Class("Module", Module);
