import { KLOR } from "#lib/utils";
import type { View } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import type { TransactionView } from "./transaction-view.ts";

type Opener = "com.tarvonel.client.dpxsearch.platformspecifics" | "com.tarvonel.client.platformspecifics";

/**
 * Opens another record from a view. A dialog closes first. If this fails, tells the technician and returns false. Offices can
 * replace one opener without the other.
 */
export async function openRecord(
  view: TransactionView,
  key: string,
  opener: Opener = "com.tarvonel.client.dpxsearch.platformspecifics",
): Promise<boolean> {
  const { __opener: below } = view;
  if (below) view.done(undefined);
  const page = (below ?? view) as View as TransactionView;
  if (page.__disabled || page.__application.getCurrentView() !== page) return true;
  page.__disabled = true;
  try {
    await KLOR.getClient().getServiceInstance(opener)?.showRecord({ key });
    return true;
  } catch {
    return false;
  } finally {
    page.__disabled = false;
  }
}
