/*
 * Builds a bar from three fixed wrappers and fills them with the caller's items. `__prepare` takes
 * the items out of the settings and puts the wrappers in their place; `initialize` then reads the
 * items from `__settings` and hands them to the same setters that can replace them later.
 */
import { type BoxPanelOptions, KLORHorizPanel } from "#toolkit/shared/controls/panels";
import { type Container, type Defaults, define, type Item, Label } from "#toolkit/toolkit";

declare module "#lib/utils" {
  interface Classes {
    "klor.headerbar": typeof KLORHeaderBar;
  }
}

export interface HeaderBarOptions extends BoxPanelOptions {
  leftItem?: Item | Item[];
  /** A text becomes a label with this markup. */
  centerItem?: Item | Item[] | string;
  rightItem?: Item | Item[];
}

/**
 * The flex values share the width 1:4:1, so 600 pixels split into about 100, 400 and 100. All bars
 * use this one array, so its entries must not be changed for a single bar.
 */
const PARTS: Item[] = [
  { xtype: "klor.horizontalpanel", itemId: "leftHeaderWrapper", flex: 1, halign: "start", valign: "center" },
  { xtype: "klor.verticalpanel", itemId: "centerHeader", flex: 4, halign: "center", valign: "center" },
  { xtype: "klor.horizontalpanel", itemId: "rightHeaderWrapper", flex: 1, halign: "end", valign: "center" },
];

/** A bar with items on the left, in the middle and on the right. */
export class KLORHeaderBar extends KLORHorizPanel<HeaderBarOptions> {
  static override readonly options: Defaults<KLORHeaderBar> = { ...KLORHorizPanel.options, baseCls: "klor-header-bar" };

  protected override __prepare(settings: HeaderBarOptions): HeaderBarOptions {
    const { leftItem: _left, centerItem: _center, rightItem: _right, ...others } = settings;
    // Order matters: `others` may override both alignments, but `items` comes last, so the
    // wrappers replace any `items` of the caller.
    return super.__prepare({ halign: "full", valign: "full", ...others, items: PARTS });
  }

  override initialize(): void {
    super.initialize();
    // The defaults stand in for undefined only; a null goes on to the setter as it is.
    const { leftItem = [], centerItem = [], rightItem = [] } = this.__settings;
    this.setLeftItem(leftItem);
    this.setCenterItem(centerItem);
    this.setRightItem(rightItem);
  }

  setLeftItem(items: Item | Item[]): void {
    this.#part("leftHeaderWrapper").setItems(items);
  }

  setCenterItem(items: Item | Item[] | string): void {
    const center = this.#part("centerHeader");
    // An empty string is still a string and gives a label without text.
    center.setItems(typeof items === "string" ? { xtype: "klor.label", text: items } : items);
    // Only the first label directly in the middle becomes the heading for screen readers; without
    // one, no role is set.
    const title = center.getInnerItems().find((item) => item instanceof Label);
    if (title) Object.assign(title.element, { role: "heading", ariaLevel: "2" });
  }

  setRightItem(items: Item | Item[]): void {
    this.#part("rightHeaderWrapper").setItems(items);
  }

  #part(itemId: string): Container {
    // The `!` relies on the wrappers being there: the setters work only once the bar has its
    // items, and while no one removes a wrapper or changes its `itemId`.
    return this.down<Container>(`#${itemId}`)!;
  }
}

define("com.tarvonel.client.ui.components.modern.controls.impl.KLORHeaderBar", "klor.headerbar", KLORHeaderBar);
