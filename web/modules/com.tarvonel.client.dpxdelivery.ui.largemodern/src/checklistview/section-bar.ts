import { escapeMarkup } from "#lib/utils";
import type { DPXPageMetaModel, DPXPageSection } from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import { translate } from "#modules/com.tarvonel.client.dpxdelivery/src/translate";
import { KLORButton } from "#modules/com.tarvonel.client.ui.components.modern/src/controls";
import { TitleBar, type TitleBarOptions } from "#toolkit/toolkit";
import type { CheckListEditView } from "./checklist-edit-view.ts";

export interface SectionBarOptions extends TitleBarOptions {
  model: DPXPageMetaModel;
  view: CheckListEditView;
}

/** Says which section of a checklist is shown, and leads to the others. */
export class SectionBar extends TitleBar<SectionBarOptions> {
  static override readonly options: TitleBarOptions & Record<string, unknown> = { cls: "dpx-section-bar" };

  readonly #previous = KLORButton.create({
    docked: "left",
    text: translate("TODO", "Previous"),
    iconCls: "icon-chevron-left",
    handler: () => this.settings.view.doPreviousSection(),
  });
  readonly #next = KLORButton.create({
    docked: "right",
    cls: "x-main-button",
    text: translate("TODO", "Next"),
    iconCls: "icon-chevron-right",
    iconAlign: "right",
    handler: () => this.settings.view.doNextSection(),
  });

  protected override initialize(): void {
    super.initialize();
    this.add([this.#previous, this.#next]);
  }

  showSection(index: number): void {
    const { model } = this.settings;
    const sections = (model.getHeaderMetaModel().getChildNode("sections") ?? []) as DPXPageSection[];
    const last = model.isDisplayOnly ? sections.length - 1 : sections.length;
    this.setTitle(escapeMarkup(titleOf(sections, index)));
    this.#previous.setHidden(index <= 0);
    this.#next.setHidden(index >= last);
  }
}

function titleOf(sections: DPXPageSection[], index: number): string {
  if (sections.length === 0) return translate("TODO", "No Section is configured");
  const section = sections[index];
  return section ? `${section.title} (${index + 1}/${sections.length})` : translate("TODO", "Checklist Complete");
}
