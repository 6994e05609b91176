import { BaseObject } from "#lib/api";
import { KLOR, packageName, withFallback } from "#lib/utils";
import { syncManager } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import {
  machinesOf,
  showsMachines,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpwdeliveryutils/machines";
import { execQuery, type OfflineRecord } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { getConsole } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/colleagues";
import { BOTH_LOGS } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/logged-rows";
import { translate } from "#toolkit/core/texts";
import { viewport } from "#toolkit/toolkit";
import { holdLandscape } from "#toolkit/touch/orientation";
import type { RecordHome } from "../home/record-home.ts";
import { type LaunchMessage, launchMessage } from "./launch-message.ts";

/** The entry of a record's menu that opens the explorer, and what it passes on. */
export interface TreeAction {
  action_name: string;
  actionType: "OPEN_TREE_VIEW";
  gearlensObject: Gearlens;
  message: Promise<LaunchMessage>;
  /** Shows what was changed in the explorer. */
  view: Pick<RecordHome, "reload" | "takeKeyboard" | "isDestroyed">;
}

let isOpen = false;

/** Whether the explorer covers the page from which it was opened. */
export function isTreeOpen(): boolean {
  return isOpen;
}

/** Opens the explorer: the tree of a customer's places and machines, at the record that is shown. */
export class Gearlens extends BaseObject {
  readonly execQuery = execQuery;

  isGearlensEnabled(): boolean {
    return syncManager().isGearlensEnabled();
  }

  /** The machines that an order is about: its own, and those of its lines. */
  getProductsServicedSerials(order: OfflineRecord): Promise<string[]> {
    return machinesOf(order);
  }

  /** Null for a record that stands in no tree. */
  getGearlensActionWizardData(record: OfflineRecord, view: TreeAction["view"]): TreeAction | null {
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

  /** Opens one window only: a second tap may come while the first still waits for the device to turn. */
  async launchGearlens({ message, view }: TreeAction): Promise<void> {
    if (isOpen) return;
    isOpen = true;
    const [told] = await Promise.all([message, holdLandscape()]);
    const page = KLOR.getClient().isLaptop() ? "asterwell-index.html" : "asterwell-embedded-index.html";
    const sheet = KLOR.create("klor.gearlenswindow", {
      itemId: "gearlensSheetAsWindow", // by which the explorer finds its message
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
 * An org that wants every change at once gets those of the explorer when the technician leaves it: until then, new machines
 * can still be deleted.
 */
async function sendChanges(): Promise<void> {
  const query = `SELECT Id FROM ${BOTH_LOGS} LIMIT 1`;
  const waiting = await withFallback(execQuery({ query }), () => []);
  if (waiting.length > 0) getConsole()?.getSyncImpl?.()?.performAggressiveSync();
}

KLOR.Package("com.tarvonel.client.dpxdelivery.ui.largemodern.gearlens").Class("Gearlens", Gearlens);
