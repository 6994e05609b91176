import { KLOR } from "#lib/utils";
import type { OfflineRecord } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import type { HomeView } from "./home-view.ts";

/** Opens the tree of machines and places around a record. */
interface TreeLauncher {
  isGearlensEnabled(): boolean;
  /** Null for records that stand in no tree. */
  getGearlensActionWizardData(record: OfflineRecord, view: HomeView): TreeAction | null;
  launchGearlens(action: TreeAction): void;
}

interface TreeAction {
  gearlensObject: TreeLauncher;
}

export function treeLauncher(): TreeLauncher | undefined {
  const [definition] = KLOR.getClient().getDefinitionsFor("com.tarvonel.client.dpxdelivery.gearlens") ?? [];
  const { "class-name": className } = (definition?.config ?? {}) as { "class-name"?: string };
  return className && KLOR.getClass(className, true) ? KLOR.create<TreeLauncher>(className, {}) : undefined;
}
