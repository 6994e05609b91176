import { escapeMarkup } from "#lib/utils";
import { syncManager } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import type { DetailedConflict } from "#modules/com.tarvonel.client.toolspages.ui.largemodern/src/api";
import type { Item } from "#toolkit/toolkit";

/** The title of a record whose changes the server has rejected. A tap anywhere on it opens the conflict. */
export function conflictTitle(objectLabel: string, name: string, onTap: () => void): Item[] {
  return [
    {
      xtype: "klor.button",
      itemId: "titleLabel",
      text: escapeMarkup(objectLabel),
      cls: "dpx-console-titlelabel dpx-delivery-title-conflicted",
      iconCls: "icon-sync-error",
      iconAlign: "right",
      handler: onTap,
    } as Item,
    {
      xtype: "klor.label",
      itemId: "subTitle",
      cls: "dpx-console-subtitle",
      text: escapeMarkup(name),
      hidden: !name, // a new record has no name until the org numbers it
    } as Item,
  ];
}

/** The conflict of a record. Returns nothing if it has been resolved in the meantime. */
export async function findConflict(recordId: string): Promise<DetailedConflict | undefined> {
  const conflicts = await new Promise<DetailedConflict[]>((answer) => syncManager().getDetailedSyncConflicts(answer));
  return conflicts?.find(({ Id }) => Id === recordId);
}
