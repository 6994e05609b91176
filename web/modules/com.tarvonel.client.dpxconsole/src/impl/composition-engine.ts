import { BaseObject } from "#lib/api";
import { escapeMarkup, KLOR } from "#lib/utils";
import type { CompositionMetaModel } from "../api.ts";

/** A kind of child component, as listed by the parent's class. */
export interface Composition {
  /** The kind of child node. */
  name: string;
  className: string;
}

/** A component that represents a metadata node. */
export interface Composed {
  onCompositionChildCreate?(child: Composed, name: string): void;
}

/** Builds components that mirror a metadata tree. A parent is told of a child once that child's own children exist. */
export class CompositionEngine extends BaseObject {
  constructor(
    private readonly metamodel: CompositionMetaModel,
    private readonly parent: Composed,
  ) {
    super();
  }

  compose(): void {
    compose(this.metamodel, this.parent);
  }
}

function compose(node: CompositionMetaModel, parent: Composed): void {
  const { composition = [] } = parent.constructor as { composition?: Composition[] };
  for (const { name, className } of composition) {
    for (const child of [node.getChildNode(name) ?? []].flat()) {
      if (child.title) child.title = escapeMarkup(child.title);
      const component = KLOR.create<Composed>(className, { compositionMetamodel: child });
      compose(child, component);
      parent.onCompositionChildCreate?.(component, name);
    }
  }
}

KLOR.Package("com.tarvonel.client.dpxconsole.impl").Class("CompositionEngine", CompositionEngine);
