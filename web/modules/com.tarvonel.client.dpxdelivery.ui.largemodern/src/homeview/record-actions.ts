import { escapeMarkup, KLOR, packageField, withFallback } from "#lib/utils";
import type { DPWActionModel } from "#modules/com.tarvonel.client.dpwdelivery/src/engine";
import type { MessageOptions } from "#modules/com.tarvonel.client.dpxconsole/src/impl/messages";
import type { ViewProcess } from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import { translate } from "#modules/com.tarvonel.client.dpxdelivery/src/translate";
import { processIdOf } from "#modules/com.tarvonel.client.offline.sal.model/src/dpwdeliveryutils/tapped-step";
import { MetaData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { reasonIn } from "./download-failure.ts";
import type { HomeView } from "./home-view.ts";

/** What the entries of a record's menu do. */
export class RecordActions {
  constructor(private readonly view: HomeView) {}

  run(step: DPWActionModel): void {
    const { actionType } = step;
    if (actionType === "DPX") void this.#openTransaction(step);
    else if (actionType === "CHECKLIST") this.#openPage("checklisthomeview", { KLOR_action: actionType });
    else if (actionType === "OUTPUT_DOCUMENT") void this.#openDocument(step);
    else if (actionType === "OTHERS") void this.#runCustomStep(step);
    else this.view.application.showMessage({ text: translate("TAG0087", "This type of wizard is not yet supported") });
  }

  async #openTransaction(step: DPWActionModel): Promise<void> {
    const process = await this.#findProcess(step);
    if (!process) return;
    this.#openPage("edit", { KLOR_processId: process.process_unique_id, KLOR_action: step.actionType });
  }

  #openPage(view: string, options: object): void {
    const KLOR_backButtonText = this.view.getObjectLabel();
    this.view.changeConsoleApp({
      app: "dpxdelivery",
      view,
      options: { ...this.#record, KLOR_backButtonText, ...options },
    });
  }

  async #openDocument(step: DPWActionModel): Promise<void> {
    const process = await this.#findProcess(step);
    if (!process) return;
    this.view.application.launchConsoleApp("dpxopdocdelivery", {
      ...this.#record,
      KLOR_processId: process.process_unique_id,
      KLOR_processName: process.process_name,
      KLOR_selectTplAtRuntime: packageField(step.getData().actionDef, "Select_Template_At_Runtime__c"),
      de: step.getRoot().getDeliveryEngine(),
    });
  }

  /** Steps know a process by the server's id. Nothing, once the technician has been told, when it isn't on the device. */
  async #findProcess(step: DPWActionModel) {
    const request = { salesforceProcessId: processIdOf(step) };
    const [process] = await withFallback(MetaData.getProcess(request), () => []);
    if (process || this.view.isDestroyed) return process;
    const message = translate("IPAD023_TAG006", "Process not found; check your configuration");
    this.view.application.notifyApplicationError({ message });
    return undefined;
  }

  /** Steps of the org's own: an address that opens, or a web service. */
  async #runCustomStep(step: DPWActionModel): Promise<void> {
    const runner = KLOR.getClient().getServiceInstance("com.tarvonel.client.dpw.platformspecifics")!;
    if (this.view.isAtServer) return; // the menu can still be opened, and nobody wants to send a bill twice
    this.view.isAtServer = true;
    this.view.blockApplication();
    try {
      await runner.performAction(step);
    } catch (message) {
      this.view.application.showMessage(message as MessageOptions);
    } finally {
      this.view.isAtServer = false;
      this.view.unblockApplication();
    }
  }

  createEvent(): void {
    const record = this.view.getRecord()!;
    const options = { KLOR_recordId: record.Id, KLOR_recordName: record["Name"] };
    this.view.changeConsoleApp({ app: "dpxeventdelivery", view: "createevent", options });
  }

  troubleshoot(): void {
    this.view.application.launchConsoleApp("troubleshootdelivery", this.#record);
  }

  /** Reads a record anew that a sync doesn't bring, because it was downloaded by hand. */
  refreshFromServer(): void {
    const { view } = this;
    const recordId = view.getRecord()!.Id;
    view.blockApplication();
    view.deliveryEngine.refreshFromServer({ recordId, objectName: view.objectName }, ({ isSuccess, error }) => {
      view.unblockApplication();
      if (isSuccess) view.reload();
      else KLOR.Msg.toast({ text: escapeMarkup(reasonIn(error)) });
    });
  }

  /** Records of this kind open on the chosen page from now on. */
  async showOn({ process_unique_id: defaultProcess }: ViewProcess): Promise<void> {
    const { view } = this;
    await withFallback(MetaData.setDefaultView({ objectName: view.objectName, defaultProcess }), () => undefined);
    if (view.application.getCurrentView() !== view) return;
    const states = KLOR.getClient().getServiceInstance("com.tarvonel.client.statemanager")!;
    states.replaceState({ app: "dpxdelivery", options: { ...this.#record, KLOR_processId: defaultProcess } });
  }

  get #record() {
    const record = this.view.getRecord();
    return { KLOR_recordId: record?.Id, KLOR_record: record };
  }
}
