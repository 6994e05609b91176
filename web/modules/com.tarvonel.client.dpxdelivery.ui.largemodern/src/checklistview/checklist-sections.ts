/*
 * Lays out a checklist as cards and moves between them. On creation, a section builder plugin
 * makes the questions of each section, and addSectionContent puts them on a card; an editable
 * checklist gets a submit card after these. Only then is the card activated on which the checklist
 * was left. The edit view moves through the cards with the methods here, which stop at either end.
 */
import type { DPXPageMetaModel } from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import type { SectionBuilderPlugin } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/fields/section-builder";
import type { EditorHost, FieldGroup } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/hosts";
import { type CardPanelOptions, KLORCardPanel } from "#modules/com.tarvonel.client.ui.components.modern/src/navigation";
import { translatePageWords } from "#toolkit/core/texts";
import { type Defaults, define, type Item } from "#toolkit/toolkit";
import type { CheckListEditView } from "./checklist-edit-view.ts";
import "./question-builder.ts";

/**
 * Tells the type checker which class belongs to this xtype.
 */
declare module "#lib/utils" {
  interface Classes {
    "dpx.delivery.checklistsections": typeof CheckListSections;
  }
}

export interface CheckListSectionsOptions extends CardPanelOptions {
  model: DPXPageMetaModel;
  view: CheckListEditView;
}

/** The sections of a checklist, a card for each, and a last card to submit the answers. */
export class CheckListSections extends KLORCardPanel<CheckListSectionsOptions> implements EditorHost {
  static override readonly options: Defaults<CheckListSections> = {
    ...KLORCardPanel.options,
    plugins: [{ type: "dpx.delivery.checklistsectionbuilder", id: "sectionBuilder" }],
    model: undefined,
  };

  override initialize(): void {
    super.initialize();
    const { model, view } = this.__settings;
    const builder = this.getPlugin<SectionBuilderPlugin>("sectionBuilder")!;
    // The order of the sections sets the order of the cards, so a section's index is also its
    // card's index. Titles and the saved position rely on this.
    for (const [index, section] of view.getSectionModels().entries()) builder.buildSection(section, index);
    if (!model.isDisplayOnly) this.addSubmitSection();
    // the checklist may have been left on the submit card, which a read-only one doesn't have
    this.setActiveItem(Math.min(view.getActiveSectionIndex(), this.count - 1));
  }

  getView(): CheckListEditView {
    return this.__settings.view;
  }

  /** Always false: answers that can no longer be changed are greyed out, but keep their editors. */
  getReadOnly(): boolean {
    return false;
  }

  /**
   * Gives the card its id from the index: section_0 for the first.
   */
  addSectionContent(questions: Item, _section: FieldGroup, index: number): void {
    this.#addCard(`section_${index}`, questions);
  }

  addSubmitSection(): void {
    const text = "If you are satisfied with your answers, press the Submit button.";
    this.#addCard("section_submit", [
      { xtype: "klor.label", cls: "dpx-checklist-end", text: translatePageWords(text) },
      this.getView().getSubmitButton(),
    ]);
  }

  #addCard(itemId: string, items: Item | Item[]): void {
    const card = this.add({ xtype: "klor.container", itemId, cls: "dpx-questions", scrollable: "vertical", items });
    card.element.tabIndex = -1; // the card itself gets the focus if there is nothing to fill in
  }

  /**
   * Includes the submit card: three sections count as 4 when editable and 3 when read-only.
   */
  get count(): number {
    return this.getInnerItems().length;
  }

  /**
   * Stops at the end: with four cards, index 3 stays 3.
   */
  showNextItem(): void {
    this.setActiveItem(Math.min(this.getActiveIndex() + 1, this.count - 1));
  }

  showPreviousItem(): void {
    this.setActiveItem(Math.max(this.getActiveIndex() - 1, 0));
  }

  getActiveIndex(): number {
    return this.indexOf(this.getActiveItem()!);
  }

  showingFirstSection(): boolean {
    return this.getActiveIndex() <= 0;
  }

  /**
   * In an editable checklist this is the submit card, not the last one with questions.
   */
  showingLastSection(): boolean {
    return this.getActiveIndex() >= this.count - 1;
  }

  /**
   * The submit card's index lies just past the sections, for which the view has a title of its
   * own.
   */
  getActiveSectionTitle(): string {
    const view = this.getView();
    return view.getSectionNavTitle(view.getSectionModels(), this.getActiveIndex());
  }
}

define(
  "com.tarvonel.client.dpxdelivery.ui.largemodern.checklistview.CheckListSections",
  "dpx.delivery.checklistsections",
  CheckListSections,
);
