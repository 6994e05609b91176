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

/** The entry in a record's menu that opens the explorer. */
export interface TreeAction {
  action_name: string;
  actionType: "OPEN_TREE_VIEW";
  gearlensObject: Gearlens;
  /** What the explorer is told. It takes a moment to find out. */
  message?: LaunchMessage;
}

type Page = Pick<RecordHome, "reload" | "__takeKeyboard" | "isDestroyed">;

let isOpen = false;

/** Whether the explorer is open over the page. */
export function isTreeOpen(): boolean {
  return isOpen;
}

/** Opens the explorer, the tree of a customer's sites and machines, at the page's record. */
export class Gearlens extends BaseObject {
  readonly execQuery = execQuery;
  /** The page to reload after the explorer closes, since records may have changed there. */
  #page?: Page;
  /** Ends when the action has its message. */
  #filling?: Promise<void>;

  isGearlensEnabled(): boolean {
    return syncManager().isGearlensEnabled();
  }

  /** The machines that an order covers: its own, and those of its lines. */
  async getProductsServicedSerials(order: OfflineRecord): Promise<string[]> {
    return machinesOf(order);
  }

  /** Null for a record that isn't in any tree. */
  getGearlensActionWizardData(given: OfflineRecord | RecordData, page: Page): TreeAction | null {
    const record = OfflineRecord.of(given);
    const table = record.getTableName()!;
    const isInTree = [packageName("Installed_Product__c"), packageName("Site__c")].includes(table);
    if (!isInTree && !(table === packageName("Service_Order__c") && showsMachines(record))) return null;
    const action: TreeAction = {
      action_name: translate("IPAD014_TAG141", "Open tree view"),
      actionType: "OPEN_TREE_VIEW",
      gearlensObject: this,
    };
    this.#page = page;
    this.#filling = launchMessage(record, this).then((message) => {
      action.message = message;
    });
    return action;
  }

  /** Opens only one window, even if the technician taps again while the device is still switching to landscape. */
  async launchGearlens(action: Pick<TreeAction, "message">): Promise<void> {
    if (isOpen) return;
    isOpen = true;
    await Promise.all([this.#filling, holdLandscape()]);
    const src = KLOR.getClient().isLaptop() ? "asterwell-index.html" : "asterwell-embedded-index.html";
    const sheet = KLOR.create("klor.gearlenswindow", {
      itemId: "gearlensSheetAsWindow", // the explorer finds its message by this id
      src,
      message: action.message,
      tags: { back: translate("IPAD007_TAG001", "Back") },
      listeners: {
        destroy: () => {
          isOpen = false;
          void sendChanges();
          const page = this.#page;
          if (!page || page.isDestroyed) return;
          page.reload();
          page.__takeKeyboard(); // the menu that led to the explorer has closed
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
