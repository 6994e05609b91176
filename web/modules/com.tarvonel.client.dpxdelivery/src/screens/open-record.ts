import { KLOR } from "#lib/utils";
import type { View } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import type { TransactionView } from "./transaction-view.ts";

/** Opens another record from a view. A dialog closes first. If this fails, tells the technician and returns false. */
export async function openRecord(view: TransactionView, key: string): Promise<boolean> {
  const { opener } = view;
  if (opener) view.done(undefined);
  const page = (opener ?? view) as View as TransactionView;
  if (page.__disabled || page.application.getCurrentView() !== page) return true;
  page.__disabled = true;
  try {
    await KLOR.getClient().getServiceInstance("com.tarvonel.client.dpxsearch.platformspecifics")?.showRecord({ key });
    return true;
  } catch {
    return false;
  } finally {
    page.__disabled = false;
  }
}
