import type { DPXPageField } from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import { SectionBuilderPlugin } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/fields";
import { define } from "#toolkit/toolkit";

/** Creates editors for a narrow screen, on which the style sheet arranges them. */
class PhoneSectionBuilder extends SectionBuilderPlugin {
  /** Fields that can't be changed look like plain text. */
  protected override __lock({ readOnly }: DPXPageField): { readOnly: boolean } {
    return { readOnly: this.__host.getReadOnly() || readOnly };
  }

  protected override __addResponsiveConfig(): void {}
}

define(
  "com.tarvonel.client.dpxdelivery.ui.phone.api.SectionBuilderPlugin",
  "dpx.delivery.sectionbuilder",
  PhoneSectionBuilder,
);
