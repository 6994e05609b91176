/*
 * Handles the menu choices that this home view treats in its own way: the checklist page, two
 * other console apps and a new download. A choice that matches none of them goes on to the base
 * class. Apart from the menu, showOn stores a default page and then rewrites the current state to
 * name it. Both paths read the record and the object name from the shared view at the moment they
 * run.
 */
import { escapeMarkup, KLOR, withFallback } from "#lib/utils";
import type { ViewProcess } from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import { type MenuAction, WizardSteps } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/home";
import { MetaData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { reasonIn } from "./download-failure.ts";
import type { HomeView } from "./home-view.ts";

/** The actions in a record's menu. */
export class RecordActions extends WizardSteps<HomeView> {
  override run(action: MenuAction): void {
    const { actionType } = action;
    if (actionType === "CHECKLIST") this.__openPage("checklisthomeview", { KLOR_action: actionType });
    else if (actionType === "NONDPX_NEW_EVENT") this.#createEvent();
    else if (actionType === "TROUBLE_SHOOTING") this.#troubleshoot();
    else if (actionType === "REFRESH_PROM_SERVER") this.#refreshFromServer();
    else super.run(action);
  }

  #createEvent(): void {
    const record = this.view.getRecord()!;
    const options = { KLOR_recordId: record.Id, KLOR_recordName: record["Name"] };
    this.view.changeConsoleApp({ app: "dpxeventdelivery", view: "createevent", options });
  }

  #troubleshoot(): void {
    this.view.__application.launchConsoleApp("troubleshootdelivery", this.__record);
  }

  /** Downloads the record again. It was downloaded by hand, so no sync does that. */
  #refreshFromServer(): void {
    const { view } = this;
    const recordId = view.getRecord()!.Id;
    view.blockApplication();
    // The application stays blocked until this callback comes. It is unblocked before the result
    // is looked at, so a failed download also leaves a page that can be used.
    view.deliveryEngine.refreshFromServer({ recordId, objectName: view.objectName }, ({ isSuccess, error }) => {
      view.unblockApplication();
      if (isSuccess) view.reload();
      else KLOR.Msg.toast({ text: escapeMarkup(reasonIn(error)) });
    });
  }

  /** Makes the chosen page the default for records of this object. */
  async showOn({ process_unique_id: defaultProcess }: ViewProcess): Promise<void> {
    const { view } = this;
    await withFallback(MetaData.setDefaultView({ objectName: view.objectName, defaultProcess }), () => undefined);
    // Saving takes time, and another view may be current by then. Without this check, its state
    // would be replaced by one for this record.
    if (view.__application.getCurrentView() !== view) return;
    const states = KLOR.getClient().getServiceInstance("com.tarvonel.client.statemanager")!;
    // The process id stands after the spread, so the chosen page wins over an id that the record's
    // options already have.
    states.replaceState({ app: "dpxdelivery", options: { ...this.__record, KLOR_processId: defaultProcess } });
  }
}
