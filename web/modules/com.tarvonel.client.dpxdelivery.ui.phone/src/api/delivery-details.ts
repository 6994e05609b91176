import { SectionDetails } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/fields";
import type { FieldGroup } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/hosts";
import { type Defaults, define, type ItemSettings } from "#toolkit/toolkit";

declare module "#lib/utils" {
  interface Classes {
    "dpx.delivery.details": typeof DeliveryDetails;
  }
}

/** The fields of a record or a line, for reading or editing, with a frame around each section. */
export class DeliveryDetails extends SectionDetails {
  static override readonly options: Defaults<DeliveryDetails> = {
    ...SectionDetails.options,
    cls: "dpx-fields",
    layout: "vbox",
  };

  /** The first section has no heading, since that would only repeat the screen's title. */
  override addSectionContent(fieldSet: ItemSettings, { title }: FieldGroup, index: number): void {
    const cls = this.getReadOnly() ? "dpx-read" : "dpx-edited";
    this.add({ ...fieldSet, cls, title: index > 0 ? title : undefined });
  }
}

define("com.tarvonel.client.dpxdelivery.ui.phone.api.DeliveryDetails", "dpx.delivery.details", DeliveryDetails);
