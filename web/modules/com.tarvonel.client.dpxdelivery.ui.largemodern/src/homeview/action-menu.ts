import { escapeMarkup, packageField, packageName } from "#lib/utils";
import type { WizardInfoModel } from "#modules/com.tarvonel.client.dpwdelivery/src/engine";
import type { ViewProcess } from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import { treeBlock } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/gearlens";
import { menuBlock, menuLabel } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/home";
import { translate } from "#modules/com.tarvonel.client.dpxdelivery/src/translate";
import { storedPart } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/column-values";
import type { ItemSettings } from "#toolkit/toolkit";
import type { HomeView } from "./home-view.ts";
import { RecordActions } from "./record-actions.ts";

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
    ...wizards.getWizards().map((wizard) => actions.blockOf(wizard)),
    ...(processes.length > 1 ? [viewsBlock(processes, actions)] : []),
  ];
  if (configured.length === 0) return [];
  const blocks = [
    ...workOrderBlock(view, actions),
    ...treeBlock(view),
    ...(isOnDemand ? [refreshBlock(actions)] : []),
    ...configured,
  ];
  blocks[0]!.items.unshift(menuLabel("klor-actions-menu-label", translate("TODO", "Actions")));
  return blocks;
}

function viewsBlock(processes: ViewProcess[], actions: RecordActions) {
  const entries = processes.map((process) => ({
    text: escapeMarkup(process.process_name ?? ""),
    cls: process.isCurrentView ? "dpx-delivery-current-menu-item" : "",
    handler: () => void actions.showOn(process),
  }));
  return menuBlock(translate("TODO", "Views"), entries);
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
  return [menuBlock(translate("TODO", "Work Order"), entries)];
}

function refreshBlock(actions: RecordActions) {
  const text = translate("TODO", "Refresh from Salesforce");
  return menuBlock(text, [{ text, handler: () => actions.refreshFromServer() }]);
}
