import { KLOR, packageField } from "#lib/utils";
import { CompositionMetaModel } from "#modules/com.tarvonel.client.dpxconsole/src/api";
import type {
  EventInfo,
  HeaderDescription,
  TransactionField,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import type { DPXPageMetaModel } from "./page-meta-model.ts";

/** The header of a page. */
export class DPXPageHeader extends CompositionMetaModel<HeaderDescription> {
  objectName = "";

  constructor(
    data: HeaderDescription,
    protected readonly root: DPXPageMetaModel,
  ) {
    super(data, root);
  }

  initialize(): void {
    this.objectName = packageField(this._data.headerLayout, "Object_Name__c") ?? "";
  }

  getPageEventInfoFor(_eventType: string): EventInfo | undefined {
    return undefined;
  }

  getAllFields(): TransactionField[] {
    return this.root.getObjectInfo(this.objectName)?.fields ?? [];
  }
}

KLOR.Package("com.tarvonel.client.dpxdelivery.engine").Class("DPXPageHeader", DPXPageHeader);
