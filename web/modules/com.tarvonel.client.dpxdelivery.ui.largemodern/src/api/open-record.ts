import { KLOR } from "#lib/utils";
import type { View } from "#modules/com.tarvonel.client.dpxconsole.ui.largemodern/src/console";
import type { TransactionView } from "./transaction-view.ts";

interface RecordOpener {
  showRecord(record: { key: string }): PromiseLike<unknown>;
}

/** Leads from a view to another record. A dialog closes first. A record that can't be opened has told so itself. */
export async function openRecord(view: TransactionView, key: string): Promise<void> {
  const { opener } = view;
  if (opener) view.done(undefined);
  const page = (opener ?? view) as View as TransactionView;
  if (page.__disabled || KLOR.getCurrentApplication() === undefined || page.application.getCurrentView() !== page)
    return;
  page.__disabled = true;
  const service: string = "com.tarvonel.client.dpxsearch.platformspecifics";
  try {
    await (KLOR.getClient().getServiceInstance(service) as RecordOpener | undefined)?.showRecord({ key });
  } catch {
    // the technician has been told
  } finally {
    page.__disabled = false;
  }
}
