import { KLOR } from "#lib/utils";
import { ConcreteConsoleApp } from "#modules/com.tarvonel.client.dpxconsole/src/screens";

/** The tools, for a configuration that names an app of their own, and for who wants to lead to one of their views. */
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
