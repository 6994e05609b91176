import { KLOR } from "#lib/utils";
import {
  Component,
  type Defaults,
  type Item,
  type ItemSettings,
  TabPanel,
  type TabPanelOptions,
} from "#toolkit/toolkit";
import { shareWidget } from "../vocabulary.ts";

declare module "#lib/utils" {
  interface Classes {
    "klor.tabs": typeof KLORTabPanel;
    "klor.slidingcards": typeof KLORSlidingCardPanel;
  }
}

export class KLORTabPanel<Options extends TabPanelOptions = TabPanelOptions> extends TabPanel<Options> {
  static override readonly options: Defaults<KLORTabPanel> = {
    ...TabPanel.options,
    ui: "klor-default",
    flex: 1,
    width: "100%",
  };

  setIndex(position: number): void {
    this.setActiveItem(position);
  }

  getIndex(): number {
    return this.indexOf(this.getActiveItem()!);
  }

  /** Adds a card at the end and, unless told otherwise, shows it. */
  push(card: Item, doNotNavigate = false): void {
    const created =
      card instanceof Component
        ? card
        : KLOR.create<Component>((card as ItemSettings).xtype ?? "klor.verticalpanel", card);
    created.setDocked(undefined);
    this.add(created);
    if (!doNotNavigate) this.setActiveItem(created);
  }

  /** Removes the last card. */
  pop(): void {
    const last = this.getInnerItems().at(-1);
    if (!last) return;
    const position = this.indexOf(last);
    if (last === this.getActiveItem() && position > 0) this.setIndex(position - 1);
    this.remove(last);
  }
}

/**
 * Cards that only code can switch, not the technician. A card that is removed stays on the screen until the next one has
 * appeared.
 */
export class KLORSlidingCardPanel extends KLORTabPanel {
  static override readonly options: Defaults<KLORSlidingCardPanel> = { ...KLORTabPanel.options, ui: "klor-hiddentab" };

  protected override __onTabTap(): void {}

  protected override __pickNext(): undefined {
    return undefined;
  }
}

shareWidget("navigation.KLORTabPanel", "klor.tabs", KLORTabPanel);
shareWidget("navigation.KLORSlidingCardPanel", "klor.slidingcards", KLORSlidingCardPanel);
