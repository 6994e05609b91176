import { escapeMarkup, packageField, packageName } from "#lib/utils";
import type { DPWDetailModel, WizardInfoModel } from "#modules/com.tarvonel.client.dpwdelivery/src/engine";
import { translate as translateConsole } from "#modules/com.tarvonel.client.dpxconsole/src/utils";
import type { ViewProcess } from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import { translate } from "#modules/com.tarvonel.client.dpxdelivery/src/translate";
import { storedPart } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/column-values";
import type { ItemSettings } from "#toolkit/toolkit";
import type { HomeView } from "./home-view.ts";
import { RecordActions } from "./record-actions.ts";
import { treeLauncher } from "./tree-launcher.ts";

interface Entry extends ItemSettings {
  /** Markup. */
  text: string;
  handler(): void;
}

/** Finds what can be done with the record that is shown. Where nothing was configured for it, there is nothing. */
export async function actionMenu(view: HomeView, wizards: WizardInfoModel): Promise<ItemSettings[]> {
  const { deliveryEngine: engine } = view;
  const record = view.getRecord();
  if (!record || !view.pageModel?.isDisplayOnly) return [];
  const [processes, isOnDemand] = await Promise.all([
    engine.loadViewProcesses(record, true),
    engine.isRecordDownloadedOnDemand(),
  ]);

  const actions = new RecordActions(view);
  const configured = [
    ...wizards.getWizards().map((wizard) => wizardBlock(wizard, actions)),
    ...(processes.length > 1 ? [viewsBlock(processes, actions)] : []),
  ];
  if (configured.length === 0) return [];
  const blocks = [
    ...workOrderBlock(view, actions),
    ...treeBlock(view),
    ...(isOnDemand ? [refreshBlock(actions)] : []),
    ...configured,
  ];
  blocks[0]!.items.unshift(label("klor-actions-menu-label", translate("TODO", "Actions")));
  return blocks;
}

function wizardBlock(wizard: DPWDetailModel, actions: RecordActions) {
  const entries = wizard.getActions().map((step) => ({
    text: step.getName(),
    disabled: !step.enabled,
    // needs a connection
    ...(step.actionType === "OTHERS" && { iconCls: "icon-online-dpx", iconAlign: "right" }),
    handler: () => actions.run(step),
  }));
  return block(entries.length > 0 ? wizard.getName() : "", entries);
}

function viewsBlock(processes: ViewProcess[], actions: RecordActions) {
  const entries = processes.map((process) => ({
    text: escapeMarkup(process.process_name ?? ""),
    cls: process.isCurrentView ? "dpx-delivery-current-menu-item" : "",
    handler: () => void actions.showOn(process),
  }));
  return block(translate("TODO", "Views"), entries);
}

function workOrderBlock(view: HomeView, actions: RecordActions) {
  const record = view.getRecord()!;
  if (record.getTableName() !== packageName("Service_Order__c")) return [];
  const { headerLayout } = view.pageModel!.getRawPageMetaData().page.header;
  const canTroubleshoot =
    packageField(headerLayout, "Enable_Troubleshooting__c") && storedPart(record[packageName("Product__c")]);
  const entries = [{ text: translate("TODO", "New Event"), handler: () => actions.createEvent() }];
  if (canTroubleshoot) {
    entries.push({ text: translate("TODO", "Troubleshooting"), handler: () => actions.troubleshoot() });
  }
  return [block(translate("TODO", "Work Order"), entries)];
}

function treeBlock(view: HomeView) {
  const launcher = treeLauncher();
  const action = launcher?.isGearlensEnabled() && launcher.getGearlensActionWizardData(view.getRecord()!, view);
  if (!action) return [];
  const text = translateConsole("IPAD014_TAG141", "Open tree view");
  const entry = { text, handler: () => action.gearlensObject.launchGearlens(action) };
  return [block(translateConsole("IPAD014_TAG140", "Gearlens"), [entry])];
}

function refreshBlock(actions: RecordActions) {
  const text = translate("TODO", "Refresh from Salesforce");
  return block(text, [{ text, handler: () => actions.refreshFromServer() }]);
}

/** Headings are markup. */
function block(heading: string, entries: Entry[]) {
  const buttons = entries.map((entry) => ({ xtype: "klor.button", ui: "klor-menu-button", ...entry }));
  const items: ItemSettings[] = [...(heading ? [label("klor-wizard-label", heading)] : []), ...buttons];
  return { xtype: "klor.verticalpanel", halign: "full" as const, width: "100%", items };
}

function label(cls: string, text: string): ItemSettings {
  return { xtype: "klor.label", docked: "top", cls, text };
}
