import { BaseObject } from "#lib/api";
import { KLOR, packageName, withFallback } from "#lib/utils";
import { syncManager } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import {
  machinesOf,
  showsMachines,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpwdeliveryutils/machines";
import { execQuery, OfflineRecord } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { getConsole } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/colleagues";
import type { RecordData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/writing/column-values";
import { isAnythingLogged } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/logged-rows";
import { translate } from "#toolkit/core/texts";
import { holdLandscape } from "#toolkit/shared/orientation";
import { viewport } from "#toolkit/toolkit";
import type { RecordHome } from "../home/record-home.ts";
import { type LaunchMessage, launchMessage } from "./launch-message.ts";

/** The entry in a record's menu that opens the explorer, and the message that the explorer gets. */
export interface TreeAction {
  action_name: string;
  actionType: "OPEN_TREE_VIEW";
  gearlensObject: Gearlens;
  message: Promise<LaunchMessage>;
  /** The page to reload after the explorer closes, since records may have changed there. */
  view: Pick<RecordHome, "reload" | "takeKeyboard" | "isDestroyed">;
}

let isOpen = false;

/** Whether the explorer is open over the page. */
export function isTreeOpen(): boolean {
  return isOpen;
}

/** Opens the explorer, the tree of a customer's sites and machines, at the page's record. */
export class Gearlens extends BaseObject {
  readonly execQuery = execQuery;

  isGearlensEnabled(): boolean {
    return syncManager().isGearlensEnabled();
  }

  /** The machines that an order covers: its own, and those of its lines. */
  async getProductsServicedSerials(order: OfflineRecord): Promise<string[]> {
    return machinesOf(order);
  }

  /** Null for a record that isn't in any tree. */
  getGearlensActionWizardData(given: OfflineRecord | RecordData, view: TreeAction["view"]): TreeAction | null {
    const record = OfflineRecord.of(given);
    const table = record.getTableName()!;
    const isInTree = [packageName("Installed_Product__c"), packageName("Site__c")].includes(table);
    if (!isInTree && !(table === packageName("Service_Order__c") && showsMachines(record))) return null;
    return {
      action_name: translate("IPAD014_TAG141", "Open tree view"),
      actionType: "OPEN_TREE_VIEW",
      gearlensObject: this,
      message: launchMessage(record),
      view,
    };
  }

  /** Opens only one window, even if the technician taps again while the device is still switching to landscape. */
  async launchGearlens({ message, view }: TreeAction): Promise<void> {
    if (isOpen) return;
    isOpen = true;
    const [told] = await Promise.all([message, holdLandscape()]);
    const page = KLOR.getClient().isLaptop() ? "asterwell-index.html" : "asterwell-embedded-index.html";
    const sheet = KLOR.create("klor.gearlenswindow", {
      itemId: "gearlensSheetAsWindow", // the explorer finds its message by this id
      src: page,
      message: told,
      tags: { back: translate("IPAD007_TAG001", "Back") },
      listeners: {
        destroy: () => {
          isOpen = false;
          void sendChanges();
          if (view.isDestroyed) return;
          view.reload();
          view.takeKeyboard(); // the menu that led to the explorer has closed
        },
      },
    });
    viewport().add(sheet);
    sheet.show();
  }
}

/**
 * If the org wants every change at once, the explorer's changes are sent when the technician leaves it. Until then, new
 * machines can still be deleted.
 */
async function sendChanges(): Promise<void> {
  if (await withFallback(isAnythingLogged(), () => false)) getConsole()?.getSyncImpl?.()?.performAggressiveSync();
}

KLOR.Package("com.tarvonel.client.dpxdelivery.ui.largemodern.gearlens").Class("Gearlens", Gearlens);
