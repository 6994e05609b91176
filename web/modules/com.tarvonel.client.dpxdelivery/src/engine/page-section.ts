/*
 * Builds one section of a page header from its description: title, sequence, columns, label
 * settings and fields. The fields are added through the header, and questions about the object,
 * its picklists and its record types are passed on to that header, while getFieldInfo stays within
 * the section.
 */
import { KLOR, packageField } from "#lib/utils";
import { delegate } from "#lib/utils/delegate";
import { CompositionMetaModel } from "#modules/com.tarvonel.client.dpxconsole/src/api";
import type { SectionDescription } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import type { FieldOwner } from "./fields/field-owner.ts";
import type { DPXPageField } from "./fields/page-field.ts";

/** A group of header fields with a title. */
export class DPXPageSection extends CompositionMetaModel<SectionDescription> {
  override readonly title = packageField(this._data.sectionDetail, "Title__c") ?? "";
  readonly sequence = packageField(this._data.sectionDetail, "Sequence__c") ?? 0;
  /** A parameter in the page's address overrides the layout. */
  readonly colCount =
    Number.parseInt(KLOR.getUrlParameter("column-count") ?? "", 10) ||
    packageField(this._data.sectionDetail, "No_Of_Columns__c") ||
    1;
  /**
   * Read once, when the section is created: a parameter that changes later doesn't reach existing
   * sections.
   */
  readonly labelAlignment = labelSetting("align");
  readonly labelStyle = labelSetting("style");

  constructor(
    data: SectionDescription,
    readonly header: FieldOwner,
  ) {
    super(data, header);
    // The section keeps what addField returns, so header and section work with the same field
    // objects. getFieldInfo searches this "fields" child.
    this._children["fields"] = data.fields.map((field) => header.addField(field));
  }

  /** Finds only fields of this section. */
  getFieldInfo(fieldName: string): DPXPageField | undefined {
    return (this.getChildNode("fields") as DPXPageField[]).find((field) => field.fieldName === fieldName);
  }
}

// getFieldInfo isn't in this list, since the class answers it from its own fields.
// getFieldInfoFromName does go to the header, so the two can give different results for the same
// name.
delegate<DPXPageSection, FieldOwner>(
  DPXPageSection,
  [
    "getObjectName",
    "getFieldLabel",
    "getPrecision",
    "getScale",
    "isFieldAccessible",
    "isFieldRequired",
    "isFieldReadOnly",
    "getPicklistValues",
    "getControllingPicklist",
    "getControllingPicklistFields",
    "getControllingPicklistFieldDataFromName",
    "getFieldInfoFromName",
    "getFieldMetaInfoFromName",
    "getLookupContextFieldInfo",
    "getRecordTypeField",
    "getCurrentRecordTypeInfo",
    "setCurrentRecordType",
  ],
  ({ header }) => header,
);

/** The position or the style of labels. Empty unless the configuration or the theme sets it. */
export function labelSetting(name: "align" | "style"): string {
  return KLOR.getClient().getApplicationParameter<string>(`klor-dpx-section-label-${name}`) ?? "";
}

KLOR.Package("com.tarvonel.client.dpxdelivery.engine").Class("DPXPageSection", DPXPageSection);
