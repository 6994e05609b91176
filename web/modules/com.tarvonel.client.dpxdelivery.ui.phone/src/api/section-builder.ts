import type { DPXPageField } from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import { SectionBuilderPlugin } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/fields";
import { define } from "#toolkit/toolkit";

/** Makes editors for a narrow screen: its style sheet places them, and what they open fills the screen. */
class PhoneSectionBuilder extends SectionBuilderPlugin {
  /** What can't be changed reads like any text. */
  protected override lock({ readOnly }: DPXPageField): { readOnly: boolean } {
    return { readOnly: this.host.getReadOnly() || readOnly };
  }

  protected override __addResponsiveConfig(): void {}

  protected override showScreen(screen: { view: string; options: Record<string, unknown> }): void {
    this.getView().changeView(screen);
  }
}

define(
  "com.tarvonel.client.dpxdelivery.ui.phone.api.SectionBuilderPlugin",
  "dpx.delivery.sectionbuilder",
  PhoneSectionBuilder,
);
