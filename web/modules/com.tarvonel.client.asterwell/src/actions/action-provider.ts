/*
 * Ties a named menu action to a test and a deed for the chosen node. The Actions menu sets the
 * context first, then calls isValid to grey out the entry or act to run it, since both read the
 * nodes stored last. The behaviour comes from the settings or from a subclass that overrides these
 * two methods.
 */
import { BaseObject } from "#lib/api";
import { KLOR } from "#lib/utils";
import type { Button } from "#toolkit/toolkit";
import type { ContentArea } from "../ui/contentarea/content-area.ts";
import type { IBNode } from "../ui/ibtree/node.ts";
import type { Actions } from "./actions.ts";

export interface ActionSettings {
  name: string;
  fits?(node: IBNode): boolean;
  run?(node: IBNode, area: ContentArea): unknown;
}

/** An action for the chosen node. Other modules extend this class, and add their actions with `addActionProvider`. */
export class ActionProvider extends BaseObject {
  protected _context: IBNode[] = [];

  constructor(protected readonly _meta: ActionSettings = { name: "" }) {
    super();
  }

  getName(): string {
    return this._meta.name;
  }

  setContext(nodes: IBNode[]): void {
    this._context = nodes;
  }

  isValid(): boolean {
    const { fits } = this._meta;
    if (!fits) throw new Error("Please override this method <ActionProvider.isValid()>");
    // With no node or several, the answer is false and fits isn't called.
    return this._context.length === 1 && fits(this._context[0]!);
  }

  act(_source: Button, parent: Actions): unknown {
    const { run } = this._meta;
    if (!run) throw new Error("Please override this method <ActionProvider.act()>");
    return run(this._context[0]!, parent.getContentArea());
  }

  protected _getTargetRecordIds(parent: Actions): string[] {
    return parent.getNodesSelected().map(({ id }) => id);
  }
}

KLOR.Package("com.tarvonel.client.asterwell.actions").Class("ActionProvider", ActionProvider);
