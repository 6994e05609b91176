import type { DPXPageField } from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import { type FieldEditor, SectionBuilderPlugin } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/fields";
import { KLORAccordionPanel } from "#toolkit/shared/controls";
import { define } from "#toolkit/toolkit";

/** Makes editors for a narrow screen, where the style sheet places them. */
class PhoneSectionBuilder extends SectionBuilderPlugin {
  /** What can't be changed reads like any text. */
  protected override lock({ readOnly }: DPXPageField): { readOnly: boolean } {
    return { readOnly: this.host.getReadOnly() || readOnly };
  }

  protected override __addResponsiveConfig(): void {}

  /** The part of the page in which it stands may be folded. */
  protected override reveal(editor: FieldEditor): void {
    editor.up(KLORAccordionPanel)?.setExpanded(true);
    super.reveal(editor);
  }
}

define(
  "com.tarvonel.client.dpxdelivery.ui.phone.api.SectionBuilderPlugin",
  "dpx.delivery.sectionbuilder",
  PhoneSectionBuilder,
);
