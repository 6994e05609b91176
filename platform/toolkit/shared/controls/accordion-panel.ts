/*
 * Builds a collapsible section out of two children: a header with a label and an arrow button, and
 * an inner panel for the caller's items. `__prepare` puts both into the settings, and
 * `__construct` then applies the title and the open state to them. From that moment `add` and
 * `getInnerItems` work on the inner panel, so callers don't meet the header among their own items.
 */
import { escapeMarkup } from "#lib/utils";
import type { Component, Container, ContainerOptions, Defaults, Item } from "#toolkit/toolkit";
import { shareWidget } from "../vocabulary.ts";
import type { KLORIconButton } from "./buttons.ts";
import { KLORContainer, type KLORLabel } from "./panels.ts";

declare module "#lib/utils" {
  interface Classes {
    "klor.accordionpanel": typeof KLORAccordionPanel;
  }
}

export interface AccordionOptions extends ContainerOptions {
  /** Plain text. */
  title?: string;
  expanded?: boolean;
  innerXtype?: string;
}

/** A heading that opens and closes the panel below it. Added items go into that panel. */
export class KLORAccordionPanel extends KLORContainer<AccordionOptions> {
  static override readonly options: Defaults<KLORAccordionPanel> = {
    ...KLORContainer.options,
    baseCls: "klor-accordion",
    title: "Header",
    expanded: false,
  };

  /**
   * False while the header and the inner panel are being added as the accordion's own children.
   * Once true, calls about items are redirected to the inner panel.
   */
  #isBuilt = false;

  /**
   * Moves the caller's items into the inner panel. `title` and `expanded` stay in `others` and
   * remain options of the accordion itself.
   */
  protected override __prepare(settings: AccordionOptions): AccordionOptions {
    const { items = [], innerXtype = "klor.verticalpanel", ...others } = settings;
    const header: Item = {
      xtype: "klor.horizontalpanel",
      halign: "full",
      valign: "center",
      itemId: "header",
      items: [
        { xtype: "klor.label", itemId: "label", baseCls: "klor-accordion-header", flex: 1 },
        { xtype: "klor.iconbutton", itemId: "disclosureBtn", iconName: "arrow_down", transparent: true },
      ],
    };
    // Starts hidden; `__construct` shows it if `expanded` is true. `innerXtype` has to name a
    // container, since items are added to it later.
    const inner: Item = {
      xtype: innerXtype,
      itemId: "innerPanel",
      baseCls: "klor-accordion-container",
      halign: "full",
      hidden: true,
      items,
    };
    return { ...others, items: [header, inner] };
  }

  protected override __construct(): void {
    super.__construct();
    this.#isBuilt = true;
    // The update methods skip their work before this point, so the first state and title are
    // applied here.
    this.#show(this.getExpanded());
    this.#showTitle(this.getTitle());
    this.getHeader().element.addEventListener("click", () => this.#tapHeader(), { signal: this.__lifetime });
  }

  /**
   * Goes through `super`, because the override below returns the inner panel's items. The order
   * set in `__prepare` counts: header at 0, panel at 1.
   */
  getHeader(): Container {
    return super.getInnerItems()[0] as Container;
  }

  getLabel(): KLORLabel {
    return this.getHeader().down<KLORLabel>("#label")!;
  }

  getDisclosure(): KLORIconButton {
    return this.getHeader().down<KLORIconButton>("#disclosureBtn")!;
  }

  getPanel(): Container {
    return super.getInnerItems()[1] as Container;
  }

  override getInnerItems(): Component[] {
    return this.#isBuilt ? (this.getPanel()?.getInnerItems() ?? []) : super.getInnerItems();
  }

  override add<T extends Component = Component>(items: Item | Item[]): T {
    return this.#isBuilt ? this.getPanel().add<T>(items) : super.add<T>(items);
  }

  removeInnerItems(): void {
    this.getPanel().removeAll();
  }

  getTitle(): string {
    return this.readOption("title") as string;
  }

  setTitle(title: string): void {
    this.writeOption("title", title);
  }

  protected updateTitle(title: string): void {
    if (this.#isBuilt) this.#showTitle(title);
  }

  /**
   * The label takes markup, so "A & B" is escaped for it; the button's ARIA label is plain text
   * and gets the title as it is.
   */
  #showTitle(title: string): void {
    this.getLabel().setHtml(escapeMarkup(title ?? ""));
    this.getDisclosure().setAriaLabel(title);
  }

  getExpanded(): boolean {
    return this.readOption("expanded") === true;
  }

  setExpanded(isExpanded: boolean): void {
    this.writeOption("expanded", isExpanded);
  }

  /** Scrolls the panel into sight if it opens at the edge of the screen. */
  #tapHeader(): void {
    this.toggleExpanded();
    if (this.getExpanded()) this.element.scrollIntoView({ block: "nearest" });
  }

  toggleExpanded(): void {
    this.setExpanded(!this.getExpanded());
  }

  protected updateExpanded(isExpanded: boolean): void {
    if (this.#isBuilt) this.#show(isExpanded);
  }

  /**
   * Keeps the panel, the style, the arrow and the state for screen readers in step: true gives a
   * visible panel, "arrow_up" and "true".
   */
  #show(isExpanded: boolean): void {
    this.getPanel().setHidden(!isExpanded);
    this.toggleCls("klor-accordion-expanded", isExpanded);
    this.getDisclosure().setIconName(isExpanded ? "arrow_up" : "arrow_down");
    this.getDisclosure().element.ariaExpanded = String(isExpanded);
  }
}

shareWidget("controls.impl.KLORAccordionPanel", "klor.accordionpanel", KLORAccordionPanel);
