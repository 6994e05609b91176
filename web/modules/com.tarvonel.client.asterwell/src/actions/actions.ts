import { reportFailure } from "#lib/api";
import { KLOR } from "#lib/utils";
import { MenuButton, type MenuButtonOptions } from "#modules/com.tarvonel.client.asterwell.ui.components/src/widgets";
import { translate } from "#modules/com.tarvonel.client.asterwell.utils/src/translation";
import { type Button, type Defaults, define } from "#toolkit/toolkit";
import type { Root as Metamodel } from "../metamodel/root.ts";
import type { ContentArea } from "../ui/contentarea/content-area.ts";
import type { IBNode } from "../ui/ibtree/node.ts";
import type { ActionProvider } from "./action-provider.ts";
import { CustomActionProvider, customActions } from "./custom-action.ts";
import { treeActions } from "./tree-actions.ts";

interface ActionsOptions extends MenuButtonOptions {
  meta: Metamodel;
  contentarea: ContentArea;
}

/** The menu of actions for the chosen node, or for the customer. Actions that aren't possible at the moment are greyed out. */
export class Actions extends MenuButton<ActionsOptions> {
  static override readonly options: Defaults<Actions> = {
    ...MenuButton.options,
    ui: "klor-contextmenu",
    menuPosition: "tr-br?",
  };

  readonly meta!: Metamodel;
  readonly contentarea!: ContentArea;
  #actions: ActionProvider[] = [];
  readonly #added: ActionProvider[] = [];

  override initialize(): void {
    super.initialize();
    this.setText(translate("GRLENS001_TAG047"));
    this.meta.bind("MODEL.UPDATE", this.refresh, this);
    this.refresh();
  }

  /** Adds another module's `ActionProvider`, by the name of its class. */
  addActionProvider({ className }: { className: string }): void {
    this.#added.push(KLOR.create<ActionProvider>(className));
    this.refresh();
  }

  /** Removes the office's own actions from the menu until its configuration is read again. */
  removeCustomActions(): void {
    this.#offer(this.#actions.filter((action) => !(action instanceof CustomActionProvider)));
  }

  /** The chosen node, or the customer. */
  getNodesSelected(): IBNode[] {
    return [this.contentarea.tree.getTarget() ?? []].flat();
  }

  getContentArea(): ContentArea {
    return this.contentarea;
  }

  refresh(): void {
    this.#offer([...treeActions(), ...this.#added, ...customActions(this.meta)]);
  }

  #offer(actions: ActionProvider[]): void {
    this.#actions = actions;
    this.setMenuItems(
      actions.map((action) => ({ text: action.getName(), handler: (entry: Button) => this.#act(action, entry) })),
    );
    this.handleNodeSelect(); // called at once, since the menu may be open
  }

  #act(action: ActionProvider, entry: Button): void {
    void this.contentarea.tree.runOnTarget((node) => {
      action.setContext([node]);
      return action.act(entry, this);
    });
  }

  /** Enables the actions that are possible for the nodes. */
  handleNodeSelect(nodes = this.getNodesSelected()): void {
    for (const [position, entry] of this.__entries.entries()) {
      entry.setDisabled(nodes.length === 0 || !isValidFor(nodes, this.#actions[position]!));
    }
  }

  override onTap(event: Event): boolean {
    this.handleNodeSelect();
    return super.onTap(event);
  }
}

/** An action of another module may throw. Only that action is then greyed out. */
function isValidFor(nodes: IBNode[], action: ActionProvider): boolean {
  try {
    action.setContext(nodes);
    return action.isValid();
  } catch (error) {
    reportFailure(error);
    return false;
  }
}

define("com.tarvonel.client.asterwell.actions.Actions", "asterwell.actions", Actions);
