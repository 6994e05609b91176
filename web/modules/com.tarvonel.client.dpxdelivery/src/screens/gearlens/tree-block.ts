import { translate } from "#toolkit/core/texts";
import type { RecordHome } from "../home/record-home.ts";
import { type MenuBlock, menuBlock } from "../home/wizard-steps.ts";
import { treeAction } from "./tree-action.ts";

/** The entry that opens the explorer from a record's menu, if there is one. */
export function treeBlock(view: RecordHome): MenuBlock[] {
  const action = treeAction(view);
  if (!action) return [];
  const entry = { text: action.action_name, handler: () => view.wizardClicked(action) };
  return [menuBlock(translate("IPAD014_TAG140", "Gearlens"), [entry])];
}
