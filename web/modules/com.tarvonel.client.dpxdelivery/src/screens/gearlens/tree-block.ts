import { translate } from "#toolkit/core/texts";
import type { RecordHome } from "../home/record-home.ts";
import { type MenuBlock, menuBlock } from "../home/wizard-steps.ts";
import { openTree, treeAction } from "./tree-action.ts";

/** The entry of a record's menu that opens the explorer, if it has one. */
export function treeBlock(view: RecordHome): MenuBlock[] {
  const action = treeAction(view);
  if (!action) return [];
  const entry = { text: action.action_name, handler: () => openTree(action) };
  return [menuBlock(translate("IPAD014_TAG140", "Gearlens"), [entry])];
}
