import { KLOR, packageField, setPackageField } from "#lib/utils";
import { assignable } from "#lib/utils/assignable";
import type { FieldTypes } from "#modules/com.tarvonel.client.dpxbizrules/src/impl/rules";
import { CompositionMetaModel } from "#modules/com.tarvonel.client.dpxconsole/src/api";
import type {
  ButtonDescription,
  EventInfo,
  HeaderDescription,
  LayoutField,
  TransactionField,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import { supportedEvents } from "./events.ts";
import type { ChosenRecord } from "./fields/field-mapping.ts";
import { FieldOwner } from "./fields/field-owner.ts";
import type { DPXPageReferenceField } from "./fields/reference-field.ts";
import { objectNameIn } from "./layout-fields.ts";
import type { DPXPageModel } from "./page-model.ts";
import { DPXPageSection } from "./page-section.ts";
import { platform } from "./platform.ts";

/** The main record of a page: its fields in their sections, its buttons, and what a save may do. */
export class DPXPageHeader extends FieldOwner<HeaderDescription> {
  readonly objectName = objectNameIn(this._data.headerLayout);
  readonly helpURL = packageField(this._data.headerLayout, "Help_URL__c") ?? "";
  readonly pageHelp = packageField(this._data.headerLayout, "Page_Help__c");
  pageEvents: EventInfo[] = [];

  get record(): DPXPageModel {
    return this.root.getDataModel();
  }

  get hideQuickSave(): boolean {
    const isHidden = Boolean(packageField(this._data.headerLayout, "Hide_Quick_Save__c"));
    return this.isDisplayOnly || isHidden || !["STANDALONE EDIT", "CHECKLIST"].includes(this.root.getProcessType());
  }

  get hideSave(): boolean {
    return this.isDisplayOnly || Boolean(packageField(this._data.headerLayout, "Hide_Save__c"));
  }

  get hideSaveAndNew(): boolean {
    return this.root.getProcessType() !== "STANDALONE CREATE";
  }

  get hideChatter(): boolean {
    return this.root.getProcessType() !== "STANDALONE EDIT";
  }

  initialize(): void {
    const { sections = [], buttons, pageEvents } = this._data;
    const { specialProcessType } = this.root.getDeliveryEngine().additionalInfo;
    this.isDisplayOnly =
      specialProcessType === "VIEW" || ["VIEW RECORD", "CHECKLIST LIST"].includes(this.root.getProcessType());

    // the save reads in this record which events the server has to run
    for (const event of pageEvents) {
      if (!packageField(event, "Event_Call_Type__c")) setPackageField(event, "Event_Call_Type__c", "WEBSERVICE");
    }
    this.pageEvents = supportedEvents(pageEvents).map((event) => ({
      ...event,
      eventType: event.eventType.replace(/^(Before|After) Save\/(Insert|Update)$/, "$1 Save"),
    }));

    // the clock for service levels is a section without fields
    const hasClock = KLOR.getClient().getApplicationParameter("enable-sla-clock");
    const shown = sections.filter(({ fields }) => hasClock || fields.length > 0);
    this.addHiddenFields(shown.flatMap(({ fields }) => fields));
    const nodes = shown.map((section) => DPXPageSection.create(section, this));
    this._children["sections"] = KLOR.sort(nodes, "sequence");

    const visible = buttons.filter((button) => platform().isActionButtonVisible(button as never));
    this._children["actions"] = visible.map((button) => DPXPageAction.create(button, this));
  }

  /** "On Load", "Before Save" or "After Save". */
  getPageEventInfoFor(eventType: string): EventInfo | undefined {
    return this.pageEvents.find((event) => event.eventType === eventType);
  }

  getAttachmentsHidden(): boolean {
    return !packageField(this._data.headerLayout, "Enable_Attachments__c") || !platform().getAttachmentsEnabled();
  }

  /** All fields of the object, whether the page shows them or not. */
  getAllFields(): TransactionField[] {
    return this.root.getObjectInfo(this.objectName)?.fields ?? [];
  }

  /** The types of all fields of the object, by name. */
  getFieldTypes(): FieldTypes[string] {
    return this.root.getFieldTypes()[this.objectName] ?? {};
  }

  /** The fields as the layout has them. */
  getAllPageFields(): LayoutField[] {
    return (this.getChildNode("sections") as DPXPageSection[]).flatMap((section) => section.getData().fields);
  }

  override contextOf(): this {
    return this;
  }

  override executeFieldMappings(field: DPXPageReferenceField, chosen: ChosenRecord): void {
    this.root.executeFieldMappings(field, chosen);
  }
}

/** A button of a page, with the events that it runs. A button without events isn't meant for this device. */
export class DPXPageAction extends CompositionMetaModel<ButtonDescription> {
  override readonly title = packageField(this._data.buttonDetail, "Title__c") ?? "";
  readonly events = supportedEvents(this._data.buttonEvents);
}

assignable(DPXPageHeader, "hideQuickSave", "hideSave", "hideSaveAndNew", "hideChatter");
const engine = KLOR.Package("com.tarvonel.client.dpxdelivery.engine");
engine.Class("DPXPageHeader", DPXPageHeader);
engine.Class("DPXPageAction", DPXPageAction);
