import { EventDispatcher } from "#lib/api";
import { KLOR } from "#lib/utils";

/** A node of a metadata tree, such as a section of a page layout. */
export class CompositionMetaModel<Data = unknown> extends EventDispatcher {
  protected readonly _children: Record<string, CompositionMetaModel | CompositionMetaModel[] | undefined> = {};
  isDisplayOnly: boolean;
  title?: string;

  constructor(
    protected readonly _data: Data,
    protected readonly _parent: CompositionMetaModel | null = null,
  ) {
    super();
    this.isDisplayOnly = _parent?.isDisplayOnly ?? false;
  }

  getChildNode(name: string): CompositionMetaModel | CompositionMetaModel[] | undefined {
    return this._children[name];
  }

  getData(): Data {
    return this._data;
  }

  getRoot(): CompositionMetaModel {
    return this._parent ? this._parent.getRoot() : this;
  }

  /** References between nodes are resolved once the whole tree is there. */
  resolveDependencies(): void {}
}

KLOR.Package("com.tarvonel.client.dpxconsole.api").Class("CompositionMetaModel", CompositionMetaModel);
