import { KLOR, packageField } from "#lib/utils";
import { CompositionMetaModel } from "#modules/com.tarvonel.client.dpxconsole/src/api";
import type { SectionDescription } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import type { FieldOwner } from "./field-owner.ts";

/** Some fields of the header, below a title of their own. */
export class DPXPageSection extends CompositionMetaModel<SectionDescription> {
  override readonly title = packageField(this._data.sectionDetail, "Title__c") ?? "";
  readonly sequence = packageField(this._data.sectionDetail, "Sequence__c") ?? 0;
  /** The address of the page may ask for another number. */
  readonly colCount =
    Number.parseInt(KLOR.getUrlParameter("column-count") ?? "", 10) ||
    packageField(this._data.sectionDetail, "No_Of_Columns__c") ||
    1;
  readonly labelAlignment = parameter("klor-dpx-section-label-align");
  readonly labelStyle = parameter("klor-dpx-section-label-style");

  constructor(data: SectionDescription, header: FieldOwner) {
    super(data, header);
    this._children["fields"] = data.fields.map((field) => header.addField(field));
  }
}

function parameter(name: string): string {
  return KLOR.getClient().getApplicationParameter<string>(name) ?? "";
}

KLOR.Package("com.tarvonel.client.dpxdelivery.engine").Class("DPXPageSection", DPXPageSection);
