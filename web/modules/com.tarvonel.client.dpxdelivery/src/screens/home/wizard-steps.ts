import { escapeMarkup, KLOR, packageField, withFallback } from "#lib/utils";
import type { DPWActionModel, DPWDetailModel } from "#modules/com.tarvonel.client.dpwdelivery/src/engine";
import type { MessageOptions } from "#modules/com.tarvonel.client.dpxconsole/src/impl/messages";
import {
  failure,
  notSynced,
  tell,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpwdeliveryutils/step-failure";
import { sfProcessIdOf } from "#modules/com.tarvonel.client.offline.sal.model/src/dpwdeliveryutils/tapped-step";
import { MetaData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { allIdsOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import { officeMistake } from "#toolkit/core/office-mistakes";
import { translatePage, translatePageWords } from "#toolkit/core/texts";
import type { ItemSettings } from "#toolkit/toolkit";
import type { TreeAction } from "../gearlens/gearlens.ts";
import { openTree, treeAction } from "../gearlens/tree-action.ts";
import type { RecordHome } from "./record-home.ts";

export interface MenuEntry extends ItemSettings {
  /** Markup. */
  text: string;
  handler(): void;
}

/** A step of a wizard, or an entry that the page itself adds. */
export type MenuAction = DPWActionModel | TreeAction | { actionType: OwnAction };

export type OwnAction = "NONDPX_NEW_EVENT" | "TROUBLE_SHOOTING" | "REFRESH_PROM_SERVER";

/** The records with a step that is waiting for the server, even if their pages were closed and opened again. */
const atServer = new Set<string>();

/** The steps that the office has configured for a record: their menu entries and their actions. */
export class WizardSteps<Home extends RecordHome = RecordHome> {
  constructor(protected readonly view: Home) {}

  blockOf(wizard: DPWDetailModel): MenuBlock {
    const entries = wizard.getActions().map((step) => ({
      text: step.getName(),
      disabled: !step.enabled,
      // needs a connection
      ...(step.actionType === "OTHERS" && { iconCls: "icon-online-dpx", iconAlign: "right" }),
      handler: () => this.view.wizardClicked(step),
    }));
    return menuBlock(entries.length > 0 ? wizard.getName() : "", entries);
  }

  run(action: MenuAction): void {
    const { actionType } = action;
    const step = action as DPWActionModel;
    const tree = "gearlensObject" in action ? action : actionType === "EXTERNAL" && treeAction(this.view);
    if (tree) openTree(tree);
    else if (actionType === "DPX") void this.#openTransaction(step);
    else if (actionType === "OUTPUT_DOCUMENT") void this.#openDocument(step);
    else if (actionType === "OTHERS") void this.#runCustomStep(step);
    else
      this.view.__application.showMessage({
        text: translatePage("TAG0087", "This type of wizard is not yet supported"),
      });
  }

  async #openTransaction(step: DPWActionModel): Promise<void> {
    const process = await this.#findProcess(step);
    if (!process) return;
    this.__openPage("edit", { KLOR_processId: process.process_unique_id, KLOR_action: step.actionType });
  }

  protected __openPage(view: string, options: object): void {
    const KLOR_backButtonText = this.view.getObjectLabel();
    this.view.changeConsoleApp({
      app: "dpxdelivery",
      view,
      options: { ...this.__record, KLOR_backButtonText, ...options },
    });
  }

  async #openDocument(step: DPWActionModel): Promise<void> {
    if (!this.__record.KLOR_recordId) return tell(notSynced());
    const process = await this.#findProcess(step);
    if (!process) return;
    this.view.__application.launchConsoleApp("dpxopdocdelivery", {
      ...this.__record,
      KLOR_processId: process.process_unique_id,
      KLOR_processName: process.process_name,
      KLOR_selectTplAtRuntime: packageField(step.getData().actionDef, "Select_Template_At_Runtime__c"),
      de: step.getRoot().getDeliveryEngine(),
    });
  }

  /**
   * Finds the process of a step, which has only the server's id for it. If the process isn't on the device, tells the
   * technician and returns nothing.
   */
  async #findProcess(step: DPWActionModel) {
    const runner = KLOR.getClient().getServiceInstance("com.tarvonel.client.dpw.platformspecifics")!;
    const found = await new Promise<{ inProcessId: string } | undefined>((answer) =>
      runner.__getRealProcessId(sfProcessIdOf(step), answer),
    );
    const request = { processId: found?.inProcessId };
    const [process] = found ? await withFallback(MetaData.getProcess(request), () => []) : [];
    if (process || this.view.isDestroyed) return process;
    const message = translatePage("IPAD023_TAG006", "Process not found; check your configuration");
    this.view.__application.notifyApplicationError({ message });
    return undefined;
  }

  /** Runs a step that the org has defined itself: opens an address, or calls a web service. */
  async #runCustomStep(step: DPWActionModel): Promise<void> {
    const runner = KLOR.getClient().getServiceInstance("com.tarvonel.client.dpw.platformspecifics")!;
    const recordId = this.view.getRecord()!.Id;
    // the menu still works, and nobody wants to send a bill twice
    if (allIdsOf(recordId).some((id) => atServer.has(id))) {
      KLOR.Msg.toast({ text: translatePageWords("The step before is still at work. Please wait.") });
      return;
    }
    atServer.add(recordId);
    const front = this.view.__application.getCurrentView()!; // other views of the record have its steps too
    front.blockApplication();
    try {
      await runner.performAction(step);
    } catch (reason) {
      this.view.__application.showMessage(messageFor(reason, step));
    } finally {
      atServer.delete(recordId);
      front.unblockApplication();
    }
  }

  protected get __record() {
    const record = this.view.getRecord();
    return { KLOR_recordId: record?.Id, KLOR_record: record };
  }
}

/** Our own steps fail with a message for the technician, but those of other modules may fail with anything. */
function messageFor(reason: unknown, step: DPWActionModel): MessageOptions {
  if (typeof reason === "string" && reason) return failure(escapeMarkup(reason));
  if ((reason as MessageOptions | null)?.text) return reason as MessageOptions;
  return failure(officeMistake("step", escapeMarkup(step.getName()), reason));
}

export type MenuBlock = ItemSettings & { items: ItemSettings[] };

/** Menu entries under a heading, which is markup. */
export function menuBlock(heading: string, entries: MenuEntry[]): MenuBlock {
  const buttons = entries.map((entry) => ({ xtype: "klor.button", ui: "klor-menu-button", ...entry }));
  const items: ItemSettings[] = [...(heading ? [menuLabel("klor-wizard-label", heading)] : []), ...buttons];
  return { xtype: "klor.verticalpanel", halign: "full" as const, width: "100%", items };
}

export function menuLabel(cls: string, text: string): ItemSettings {
  return { xtype: "klor.label", docked: "top", cls, text };
}
