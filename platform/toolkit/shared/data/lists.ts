import { KLOR } from "#lib/utils";
import {
  Container,
  type ContainerOptions,
  type Defaults,
  List,
  type ListOptions,
  Model,
  Store,
} from "#toolkit/toolkit";
import { shareWidget } from "../vocabulary.ts";

declare module "#lib/utils" {
  interface Classes {
    "klor.store": typeof KLORStore;
    "klor.model": typeof KLORModel;
    "klor.list": typeof KLORList;
    "klor.componentlist": typeof KLORComponentList;
    "klor.list.componentitem": typeof KLORComponentListItem;
  }
}

export class KLORStore extends Store {}

export class KLORModel extends Model {}

export interface KLORListOptions extends ListOptions {
  /** Makes the list scroll with the page around it, and not by itself. */
  disableContainerScrollable?: boolean;
  /** Selects a row only for a moment, for lists that lead to other screens. */
  navOnSelect?: boolean;
  /** False has the same effect as `useComponents`. */
  useSimpleItems?: boolean;
}

/** Long enough to see which row was tapped. */
const SELECTED_FOR = 300;

export class KLORList<Options extends KLORListOptions = KLORListOptions> extends List<Options> {
  static override readonly options: Defaults<KLORList> = {
    ...List.options,
    disableContainerScrollable: false,
    navOnSelect: true,
    useSimpleItems: true,
    ui: "klor-default",
    flex: 1,
    width: "100%",
  };

  protected updateUseSimpleItems(areSimple: boolean): void {
    if (!areSimple) this.setUseComponents(true);
  }

  protected override __isScrolling(): boolean {
    return this.readOption("disableContainerScrollable") !== true;
  }

  /** Without a scroller of its own, a list is as high as its rows. One that was given only a height keeps that. */
  protected override updateFlex(flex: number): void {
    const isFixed = this.__settings.height && this.__settings.flex === undefined;
    super.updateFlex(this.__isScrolling() && !isFixed ? flex : 0);
  }

  override select(...selection: Parameters<List["select"]>): void {
    super.select(...selection);
    if (!this.readOption("navOnSelect")) return;
    KLOR.timer.job(`${this.getId()}.clearSelection`, SELECTED_FOR, () => this.isDestroyed || this.deselectAll());
  }
}

/** Each row is a component of the type `defaultType`. */
export class KLORComponentList extends KLORList {
  static override readonly options: Defaults<KLORComponentList> = {
    ...KLORList.options,
    useComponents: true,
    defaultType: "klor.list.componentitem",
    itemHeight: null,
  };
}

export interface ComponentItemOptions extends ContainerOptions {
  record?: Model;
}

/**
 * A row that is a component. Derived classes define its items, and show the record in `updateRecord`, which is called again
 * after each change.
 */
export class KLORComponentListItem extends Container<ComponentItemOptions> {
  static override readonly options: Defaults<KLORComponentListItem> = {
    ...Container.options,
    ui: "klor-default",
    record: undefined,
  };

  getRecord(): Model {
    return this.readOption("record") as Model;
  }

  setRecord(record: Model): void {
    this.__keepOption("record", record);
    this.updateRecord(record);
  }

  protected updateRecord(_record: Model): void {}
}

shareWidget("data.KLORStore", "klor.store", KLORStore);
shareWidget("data.KLORModel", "klor.model", KLORModel);
shareWidget("data.KLORList", "klor.list", KLORList);
shareWidget("data.KLORComponentList", "klor.componentlist", KLORComponentList);
shareWidget("data.KLORComponentListItem", "klor.list.componentitem", KLORComponentListItem);
