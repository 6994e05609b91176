import type { DPXPageField } from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import { SectionBuilderPlugin } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/fields";
import { define } from "#toolkit/toolkit";

/** Makes editors for a narrow screen, where the style sheet places them. */
class PhoneSectionBuilder extends SectionBuilderPlugin {
  /** What can't be changed reads like any text. */
  protected override lock({ readOnly }: DPXPageField): { readOnly: boolean } {
    return { readOnly: this.host.getReadOnly() || readOnly };
  }

  protected override __addResponsiveConfig(): void {}
}

define(
  "com.tarvonel.client.dpxdelivery.ui.phone.api.SectionBuilderPlugin",
  "dpx.delivery.sectionbuilder",
  PhoneSectionBuilder,
);
