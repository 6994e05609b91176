/*
 * Builds the menu of a record's page as a list of blocks. What is configured, wizards and
 * alternative views, decides whether there is a menu at all; the blocks for work orders, the tree
 * and refreshing only join it and come first. Taps go back to the page through `wizardClicked`, or
 * to its `RecordActions`.
 */
import { escapeMarkup, packageName } from "#lib/utils";
import type { WizardInfoModel } from "#modules/com.tarvonel.client.dpwdelivery/src/engine";
import type { ViewProcess } from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import { treeBlock } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/gearlens";
import { menuBlock, menuLabel, type OwnAction } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/home";
import { storedPart } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/writing/column-values";
import { translatePageWords } from "#toolkit/core/texts";
import type { ItemSettings } from "#toolkit/toolkit";
import type { HomeView } from "./home-view.ts";
import type { RecordActions } from "./record-actions.ts";

/** Creates the menu with all actions for the page's record. It is empty if the office has configured none. */
export async function actionMenu(view: HomeView, wizards: WizardInfoModel): Promise<ItemSettings[]> {
  const { deliveryEngine: engine } = view;
  const record = view.getRecord();
  // Without a loaded record, or on a page that isn't display-only, there is no menu.
  if (!record || !view.pageModel?.isDisplayOnly) return [];
  const [processes, isOnDemand] = await Promise.all([
    engine.loadViewProcesses(record, null, true),
    view.isRecordDownloadedOnDemand(),
  ]);

  const { __steps: actions } = view;
  // A single view process gives no block, as there is nothing to switch to: one process and no
  // wizards leave this list empty, two processes give one block.
  const configured = [
    ...wizards.getWizards().map((wizard) => actions.blockOf(wizard)),
    ...(processes.length > 1 ? [viewsBlock(processes, actions)] : []),
  ];
  // Has to come before the other blocks are added; otherwise a work order would get a menu from
  // its "New Event" entry alone.
  if (configured.length === 0) return [];
  const blocks = [
    ...workOrderBlock(view),
    ...treeBlock(view),
    ...(isOnDemand ? [refreshBlock(view)] : []),
    ...configured,
  ];
  // At least one configured block is present here, so there is a first block. The heading goes on
  // top of whichever block that is.
  blocks[0]!.items.unshift(menuLabel("klor-actions-menu-label", translatePageWords("Actions")));
  return blocks;
}

function viewsBlock(processes: ViewProcess[], actions: RecordActions) {
  const entries = processes.map((process) => ({
    text: escapeMarkup(process.process_name ?? ""),
    cls: process.isCurrentView ? "dpx-delivery-current-menu-item" : "",
    handler: () => void actions.showOn(process),
  }));
  return menuBlock(translatePageWords("Views"), entries);
}

/**
 * Empty for other objects. The record is certain to be there because `actionMenu` has returned
 * early without one.
 */
function workOrderBlock(view: HomeView) {
  const record = view.getRecord()!;
  if (view.objectName !== packageName("Service_Order__c")) return [];
  const entry = (text: string, actionType: OwnAction) => ({
    text: translatePageWords(text),
    handler: () => view.wizardClicked({ actionType }),
  });
  const entries = [entry("New Event", "NONDPX_NEW_EVENT")];
  // Troubleshooting needs both the page's setting and a product on the work order.
  if (view.isTroubleShootingEnabled() && storedPart(record[packageName("Product__c")])) {
    entries.push(entry("Troubleshooting", "TROUBLE_SHOOTING"));
  }
  return [menuBlock(translatePageWords("Work Order"), entries)];
}

function refreshBlock(view: HomeView) {
  const text = translatePageWords("Refresh from Salesforce");
  return menuBlock(text, [{ text, handler: () => view.wizardClicked({ actionType: "REFRESH_PROM_SERVER" }) }]);
}
