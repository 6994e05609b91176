/*
 * Leads from a line's action to another process: it asks for consent, checks that the line can
 * still be used, and leaves both the save and the navigation to the view's `save`.
 */
import { escapeMarkup, KLOR } from "#lib/utils";
import type { LineEditingView } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/hosts";
import type { LinkedProcess } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import { confirm } from "#modules/com.tarvonel.client.toolspages.ui.largemodern/src/api";
import { translatePageWords } from "#toolkit/core/texts";
import type { Model } from "#toolkit/toolkit";
import type { ActingSection } from "./action-column.ts";

/** Saves the page and opens another process for one of its lines. The technician is told about the save first. */
export async function startLinkedProcess(section: ActingSection, line: Model, process: LinkedProcess): Promise<void> {
  const text = translatePageWords('Changes to "{{name}}" are automatically saved when you select a linked action.');
  const { processTitle = "" } = section.getDeliveryEngine().getPageMetaData()!.getRawPageMetaData();
  const isWanted = await confirm({
    text: KLOR.string.substitute(text, { name: escapeMarkup(processTitle) }),
    confirm: { tag: "IPAD011_TAG002", text: "OK" },
    remember: "SHOW_ACTION_COLUMN_DIALOG",
  });
  const store = line.store!;
  const recordIndex = store.indexOf(line);
  // The page may have changed while the dialog was open. If the view is gone or the line is no
  // longer in its store, where `indexOf` gives -1, nothing is saved or opened.
  if (!isWanted || section.getView().isDestroyed || recordIndex < 0) return;
  (section.getView() as LineEditingView).save({
    inPlaceNavigation: true,
    recordId: line.get("Id") as string,
    processId: process.processId,
    store,
    recordIndex,
  });
}
