import { KLOR } from "#lib/utils";
import { ConcreteConsoleApp } from "#modules/com.tarvonel.client.dpxconsole/src/screens";

/** The tools as a separate app, for configurations that name it, and for modules that open one of its views. */
class ConsoleAppImpl extends ConcreteConsoleApp {
  goToSyncPage(): void {
    this.#open("synchome");
  }

  goToSyncConflictsPage(): void {
    this.#open("syncconflict");
  }

  goToSyncProgressPage(): void {
    this.#open("syncprogress");
  }

  #open(view: string): void {
    this.pushState({ app: this.getAppTypeId(), consoleInstanceId: this.getId(), view });
  }
}

KLOR.Package("com.tarvonel.client.toolspages.ui.phone.console").Class("ConsoleAppImpl", ConsoleAppImpl);
