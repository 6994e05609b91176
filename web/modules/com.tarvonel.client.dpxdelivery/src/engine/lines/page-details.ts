import { KLOR, packageField } from "#lib/utils";
import { delegate } from "#lib/utils/delegate";
import { CompositionMetaModel } from "#modules/com.tarvonel.client.dpxconsole/src/api";
import type {
  LayoutField,
  LineSectionDescription,
  TransactionField,
  ValueSource,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import type { FieldRecord } from "../layout-fields.ts";
import type { DPXPageMetaModel } from "../page-meta-model.ts";
import { storedValue } from "../values.ts";
import type { LineRow } from "./edited-line.ts";
import { DPXPageDetail } from "./page-detail.ts";

/** The line sections of a page. */
export class DPXPageDetails extends CompositionMetaModel<LineSectionDescription[]> {
  readonly #sections = new Map<string, DPXPageDetail>();

  constructor(
    data: LineSectionDescription[],
    private readonly root: DPXPageMetaModel,
  ) {
    super(data, root);
  }

  /** Numbers the sections from 1 without gaps, as saves require. */
  initialize(handler?: () => void, context?: unknown): void {
    const sections = this._data.map((section) => DPXPageDetail.create(section, this.root, this));
    this._children["details"] = KLOR.sort(sections, "sequence");
    for (const [index, section] of sections.entries()) {
      section.sequence = index + 1;
      section.initialize();
      this.#sections.set(section.layoutId, section);
    }
    handler?.call(context);
  }

  getParent(): DPXPageMetaModel {
    return this.root;
  }

  /** The prefix of all sections' paths. */
  getPath(): string {
    return "details";
  }

  /** Finds a section by its path: "details." and its layout id. */
  getDetail(path: string): DPXPageDetail | undefined {
    return this.#sections.get(path.split(".")[1] ?? "");
  }

  /** The layout may require a value even if the object doesn't. */
  isFieldRequired(objectName: string, field: FieldRecord): boolean {
    const { fieldDetail } = field as Partial<LayoutField>;
    return this.root.isFieldRequired(objectName, field) || Boolean(packageField(fieldDetail, "Required__c"));
  }

  /** As the object describes the field. */
  getFieldMetaInfoFromName(objectName: string, fieldName: string): TransactionField | undefined {
    return this.root.getFieldInfoFromName(objectName, fieldName);
  }

  /** The field may be one that the section doesn't show. */
  getControllingPicklistFieldDataFromName(objectName: string, fieldName: string): TransactionField | undefined {
    return this.getFieldMetaInfoFromName(objectName, fieldName);
  }

  /** The value that a lookup's filter compares with, from the line whose values are given, or otherwise from the header. */
  getRelatedBindingValue(
    fieldName: string,
    source?: ValueSource,
    line?: { valueHash?: LineRow["data"] } | null,
  ): unknown {
    if (source !== "CURRENTRECORD") return this.root.getDataModel().getRelatedValue(fieldName);
    const values = line?.valueHash ?? {};
    return storedValue(values[`${fieldName}__key`] ?? values[fieldName]) ?? "";
  }

  override resolveDependencies(): void {
    for (const section of this.#sections.values()) section.resolveDependencies();
  }
}

delegate<DPXPageDetails, DPXPageMetaModel>(
  DPXPageDetails,
  [
    "getFieldLabel",
    "getPrecision",
    "getScale",
    "isFieldAccessible",
    "isFieldReadOnly",
    "getPicklistValues",
    "getControllingPicklist",
    "getAllPicklists",
    "getCurrentRecordTypeInfo",
  ],
  (details) => details.getParent(),
);

KLOR.Package("com.tarvonel.client.dpxdelivery.engine").Class("DPXPageDetails", DPXPageDetails);
