import { MenuButton, type MenuButtonOptions } from "#modules/com.tarvonel.client.asterwell.ui.components/src/widgets";
import { translate } from "#modules/com.tarvonel.client.asterwell.utils/src/translation";
import { define } from "#toolkit/toolkit";
import type { Root as Metamodel } from "../metamodel/root.ts";
import type { IBTree } from "../ui/ibtree/ib-tree.ts";
import type { Action } from "./action.ts";
import { officeActions } from "./office-actions.ts";
import { treeActions } from "./tree-actions.ts";

interface ActionsOptions extends MenuButtonOptions {
  meta: Metamodel;
  tree: IBTree;
}

/** What can be done with the chosen node, or with the customer. The rest stays in its place, in grey. */
export class Actions extends MenuButton<ActionsOptions> {
  static override readonly options = { ui: "klor-contextmenu", menuPosition: "tr-br?" };

  readonly meta!: Metamodel;
  readonly tree!: IBTree;
  #actions: Action[] = [];

  protected override initialize(): void {
    super.initialize();
    this.setText(translate("GRLENS001_TAG047"));
    this.meta.bind("MODEL.UPDATE", this.#offer, this);
    this.#offer();
  }

  #offer(): void {
    this.#actions = [...treeActions(this.tree), ...officeActions(this.meta, this.tree)];
    this.setMenuItems(
      this.#actions.map(({ name, run }) => ({ text: name, handler: () => void this.tree.runOnTarget(run) })),
    );
    this.#enableFitting(); // the menu may be open
  }

  #enableFitting(): void {
    const node = this.tree.getTarget();
    for (const [position, entry] of this.entries.entries()) {
      entry.setDisabled(!node || !this.#actions[position]!.fits(node));
    }
  }

  override onTap(event: Event): boolean {
    this.#enableFitting();
    return super.onTap(event);
  }
}

define("com.tarvonel.client.asterwell.actions.Actions", "asterwell.actions", Actions);
