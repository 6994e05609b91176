/*
 * Holds several screens in a container with a card layout and tells a screen when it is shown or
 * hidden. Switching goes through the container's setActiveItem, by position from setIndex or by
 * the card itself from activate. A card's show and hide events lead through __announce to onShow
 * and onHide, which are empty until a subclass fills them.
 */
import type { ContainerOptions, Defaults, Layout } from "#toolkit/toolkit";
import { type BoxPanelOptions, KLORContainer, KLORVertPanel } from "../controls/panels.ts";
import { shareWidget } from "../vocabulary.ts";

declare module "#lib/utils" {
  interface Classes {
    "klor.cards": typeof KLORCardPanel;
    "klor.card": typeof KLORCard;
  }
}

export interface CardPanelOptions extends ContainerOptions {
  animation?: Layout["animation"];
}

export class KLORCardPanel<Options extends CardPanelOptions = CardPanelOptions> extends KLORContainer<Options> {
  static override readonly options: Defaults<KLORCardPanel> = {
    ...KLORContainer.options,
    ui: "klor-cards",
    flex: 1,
    width: "100%",
  };

  protected override __prepare(settings: Options): Options {
    const { animation = "fade" } = settings;
    // A layout from the caller is taken whole, and the animation isn't merged into it. With
    // neither given, the cards fade.
    return { ...settings, layout: settings.layout ?? { type: "card", animation } };
  }

  setIndex(position: number): void {
    this.setActiveItem(position);
  }
}

/** One of several screens. `onShow` and `onHide` are called when it is shown or hidden. */
export class KLORCard<Options extends BoxPanelOptions = BoxPanelOptions> extends KLORVertPanel<Options> {
  override initialize(): void {
    super.initialize();
    this.on("show", () => this.__announce(true), undefined, { own: true });
    this.on("hide", () => this.__announce(false), undefined, { own: true });
  }

  protected __announce(isShown: boolean): void {
    if (isShown) this.onShow();
    else this.onHide();
  }

  activate(): void {
    // Without a parent, this does nothing.
    this.parent?.setActiveItem(this);
  }

  onShow(): void {}

  onHide(): void {}
}

shareWidget("navigation.KLORCardPanel", "klor.cards", KLORCardPanel);
shareWidget("navigation.KLORCard", "klor.card", KLORCard);
