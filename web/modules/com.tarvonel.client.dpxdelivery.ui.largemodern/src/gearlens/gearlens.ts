import { BaseObject } from "#lib/api";
import { KLOR, packageName } from "#lib/utils";
import { syncManager } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { translate } from "#modules/com.tarvonel.client.dpxconsole/src/utils";
import type { OfflineRecord } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { viewport } from "#toolkit/toolkit";
import { holdLandscape } from "#toolkit/touch/orientation";
import { type LaunchMessage, launchMessage } from "./launch-message.ts";
import { servesMachine } from "./machines.ts";
import { isExplorerMissing } from "./missing-explorer.ts";

/** An entry of a record's menu, and what it will tell the explorer. */
export interface TreeAction {
  action_name: string;
  actionType: "OPEN_TREE_VIEW";
  gearlensObject: Gearlens;
  message: Promise<LaunchMessage>;
}

/** Opens the explorer: the tree of a customer's places and machines, at the record that is shown. */
export class Gearlens extends BaseObject {
  isGearlensEnabled(): boolean {
    return syncManager().isGearlensEnabled();
  }

  /** Null for a record that stands in no tree. */
  getGearlensActionWizardData(record: OfflineRecord): TreeAction | null {
    const isInTree = [packageName("Installed_Product__c"), packageName("Site__c")].includes(record.getTableName()!);
    if (!isInTree && !servesMachine(record)) return null;
    return {
      action_name: translate("IPAD014_TAG141", "Open tree view"),
      actionType: "OPEN_TREE_VIEW",
      gearlensObject: this,
      message: launchMessage(record),
    };
  }

  async launchGearlens(action: TreeAction): Promise<void> {
    const message = await action.message;
    if (isExplorerMissing()) return;
    await holdLandscape();
    const page = KLOR.getClient().isLaptop() ? "asterwell-index.html" : "asterwell-embedded-index.html";
    const sheet = KLOR.create("klor.gearlenswindow", {
      itemId: "gearlensSheetAsWindow", // by which the explorer finds its message
      src: page,
      message,
      tags: { back: translate("IPAD007_TAG001", "Back") },
    });
    viewport().add(sheet);
    sheet.show();
  }
}

KLOR.Package("com.tarvonel.client.dpxdelivery.ui.largemodern.gearlens").Class("Gearlens", Gearlens);
