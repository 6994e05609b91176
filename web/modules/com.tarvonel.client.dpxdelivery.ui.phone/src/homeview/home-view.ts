/*
 * Puts a record's page together from tabs and cards that find each other by item id. The frame
 * starts with two fixed cards; ready gives them their layout and adds the cards of other modules,
 * each with its tab. The values come later through __showData, which passes them to the sections
 * and the inherited page. Wizards with actions become blocks of the page's actions.
 */
import type { WizardInfoModel } from "#modules/com.tarvonel.client.dpwdelivery/src/engine";
import type { DPXPageModel } from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import { treeBlock } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/gearlens";
import { RecordHome, SummaryCards, WizardSteps } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/home";
import { translatePage } from "#toolkit/core/texts";
import type { KLORButtonSet } from "#toolkit/shared/controls";
import type { KLORCardPanel } from "#toolkit/shared/navigation";
import { create, define, type Item, type ItemSettings } from "#toolkit/toolkit";
import type { DeliveryDetails } from "../api.ts";
import { DeliverySections } from "./delivery-sections.ts";

/** A record's page on phones: its fields, its lines and files, and the cards that other modules add. */
export class HomeView extends RecordHome {
  readonly __steps = new WizardSteps(this);
  #tabs!: KLORButtonSet;
  #panel!: KLORCardPanel;
  #details!: DeliveryDetails;
  #sections!: DeliverySections;

  /**
   * Sets the four private fields that ready, tabButtonSelected and __showData use without a check,
   * so it must run before them.
   */
  protected override __createFrame(): void {
    this.addCls("dpx-home");
    this.#details = create<DeliveryDetails>("dpx.delivery.details", {
      itemId: "details-card",
      view: this,
      scrollable: "vertical",
    });
    this.#sections = DeliverySections.create({ itemId: "sections-card", view: this });
    this.#tabs = this.add<KLORButtonSet>({
      xtype: "klor.buttonset",
      itemId: "tabbar",
      cls: "dpx-console-navbar-buttonset dpx-tabs",
      pressedIndices: [0],
      items: [
        tab("details-button", translatePage("TAG0095", "Details")),
        tab("sections-button", translatePage("TAG0080", "Sections")),
      ],
      listeners: { selected: () => this.tabButtonSelected() },
    });
    this.#panel = this.add<KLORCardPanel>({
      xtype: "klor.cards",
      itemId: "cards",
      items: [this.#details, this.#sections],
    });
  }

  override ready(): void {
    super.ready();
    const header = this.pageModel!.getHeaderMetaModel();
    // Marks the fields as still waiting for their values; __showData removes the class when the
    // data is there.
    this.#details.addCls("dpx-delivery-loading-data");
    this.#details.setModel(header);
    this.#sections.setModel(this.pageModel!.getDetailMetaModel()!);
    // Must follow setModel, because isEmpty looks at the rows made from the layout. A record
    // without line sections whose attachments are hidden has none, and its tab can't be opened.
    this.#tabs.down("#sections-button")!.setDisabled(this.#sections.isEmpty);
    const label = this.getObjectLabel();
    this.__showInfo({ windowTitle: label, backText: label });
    this.__cards = new SummaryCards(this.deliveryEngine, { view: this, controller: this.deliveryEngine });
    // from last to first, since each button is inserted at its position before those that follow it
    for (const { card, options } of this.__cards.shown.toReversed()) {
      // A card without a sequence gets infinity as its place, beyond the existing tabs. If two
      // cards both ask for place 2, the later one is inserted first and then pushed to 3 by the
      // earlier one, so they keep their order.
      const { title = "", "button-sequence": place = Number.POSITIVE_INFINITY } = options;
      this.#panel.add(card);
      // A card with the id "stock-card" gets the tab "stock-button", from which tabButtonSelected
      // can work out the card again. An empty title is not sent through the translation.
      this.#tabs.insert(place, tab(card.getItemId()!.replace("card", "button"), title && translatePage(title, title)));
    }
    // Comes after the loop because a tab inserted at place 0 changes which one is first.
    this.#tabs.setPressedIndices([0]);
  }

  tabButtonSelected(): void {
    // One button is expected to be pressed at this point. If no card has the matching id, the
    // current card stays in view.
    const [button] = this.#tabs.getPressedButtons();
    const card = this.#panel.down(`#${button!.getItemId()!.replace("button", "card")}`);
    if (card) this.#panel.setActiveItem(card);
  }

  protected override __showData(data: DPXPageModel): void {
    this.#details.removeCls("dpx-delivery-loading-data");
    this.#sections.onDataUpdated(data);
    super.__showData(data);
  }

  /**
   * Wizards without actions are dropped. If none remain, the result is empty, and the tree block
   * isn't shown on its own either.
   */
  protected override __findActions(wizards: WizardInfoModel): ItemSettings[] {
    const configured = wizards
      .getWizards()
      .filter((wizard) => wizard.getActions().length > 0)
      .map((wizard) => this.__steps.blockOf(wizard));
    return configured.length > 0 ? [...treeBlock(this), ...configured] : [];
  }
}

/** A tab button, which shows the card of the same name. */
function tab(itemId: string, text: string): Item {
  return { xtype: "klor.button", itemId, flex: 1, text };
}

define("com.tarvonel.client.dpxdelivery.ui.phone.homeview.HomeView", "dpx.delivery.home", HomeView);
