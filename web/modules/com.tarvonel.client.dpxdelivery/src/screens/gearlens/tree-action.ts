import { KLOR } from "#lib/utils";
import type { RecordHome } from "../home/record-home.ts";
import type { Gearlens, TreeAction } from "./gearlens.ts";

/** The action that opens the explorer at a page's record; nothing for a record that isn't in any tree. */
export function treeAction(view: RecordHome): TreeAction | undefined {
  const [definition] = KLOR.getClient().getDefinitionsFor("com.tarvonel.client.dpxdelivery.gearlens") ?? [];
  const { "class-name": className } = (definition?.config ?? {}) as { "class-name"?: string };
  const launcher = className && KLOR.getClass(className, true) ? KLOR.create<Gearlens>(className, {}) : undefined;
  if (!launcher?.isGearlensEnabled()) return undefined;
  return launcher.getGearlensActionWizardData(view.getRecord()!, view) ?? undefined;
}

export function openTree(action: TreeAction): void {
  void action.gearlensObject.launchGearlens(action);
}
