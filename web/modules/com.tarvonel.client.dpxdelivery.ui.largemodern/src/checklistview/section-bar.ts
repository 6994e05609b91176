/*
 * A title bar for moving through the sections of a checklist, which keeps no position of its own.
 * A tap on a button only asks the view to change the section. The title and the visible buttons
 * change when `__follow` is called with the sections, so it has to be called after each change of
 * section.
 */
import { escapeMarkup } from "#lib/utils";
import { KLORButton } from "#modules/com.tarvonel.client.ui.components.modern/src/controls";
import { translatePageWords } from "#toolkit/core/texts";
import { type Defaults, TitleBar, type TitleBarOptions } from "#toolkit/toolkit";
import type { CheckListEditView } from "./checklist-edit-view.ts";
import type { CheckListSections } from "./checklist-sections.ts";

export interface SectionBarOptions extends TitleBarOptions {
  view: CheckListEditView;
}

/** Shows the title of the current section of a checklist, with buttons to the others. */
export class SectionBar extends TitleBar<SectionBarOptions> {
  static override readonly options: Defaults<SectionBar> = { ...TitleBar.options, cls: "dpx-section-bar" };

  readonly #previous = KLORButton.create({
    docked: "left",
    text: translatePageWords("Previous"),
    iconCls: "icon-chevron-left",
    handler: () => this.__settings.view.doPreviousSection(),
  });
  readonly #next = KLORButton.create({
    docked: "right",
    cls: "x-main-button",
    text: translatePageWords("Next"),
    iconCls: "icon-chevron-right",
    iconAlign: "right",
    handler: () => this.__settings.view.doNextSection(),
  });

  override initialize(): void {
    super.initialize();
    this.add([this.#previous, this.#next]);
  }

  /**
   * The title is set as markup, so a name such as "Oil & Filter" has to be escaped first. If the
   * current section is both the first and the last, both buttons are hidden.
   */
  __follow(sections: CheckListSections): void {
    this.setTitle(escapeMarkup(sections.getActiveSectionTitle()));
    this.#previous.setHidden(sections.showingFirstSection());
    this.#next.setHidden(sections.showingLastSection());
  }
}
