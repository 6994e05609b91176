import { escapeMarkup } from "#lib/utils";
import { syncManager } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import type { DetailedConflict } from "#modules/com.tarvonel.client.toolspages.ui.largemodern/src/api";
import type { Item } from "#toolkit/toolkit";

/** The title of a record whose change the server has refused: all of it leads to the decision. */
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
      hidden: !name, // the org numbers new records
    } as Item,
  ];
}

/** The conflict of a record. Answers nothing if it has been settled meanwhile. */
export async function findConflict(recordId: string): Promise<DetailedConflict | undefined> {
  const conflicts = await new Promise<DetailedConflict[]>((answer) => syncManager().getDetailedSyncConflicts(answer));
  return conflicts?.find(({ Id }) => Id === recordId);
}
