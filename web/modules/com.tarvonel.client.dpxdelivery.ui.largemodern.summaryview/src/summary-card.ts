import { packageName } from "#lib/utils";
import type {
  DeliveryEngineImpl,
  DPXPageMetaModel,
  DPXPageModel,
  ExtensionDefinition,
} from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import { translate } from "#modules/com.tarvonel.client.dpxdelivery/src/translate";
import { openRecord, TransactionView } from "#modules/com.tarvonel.client.dpxdelivery.ui.largemodern/src/api";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import { KLORPanel } from "#modules/com.tarvonel.client.ui.components.modern/src/controls";
import { KLORTextAreaFieldExtended, KLORTextField } from "#modules/com.tarvonel.client.ui.components.modern/src/form";
import { define, type Field, type PanelOptions } from "#toolkit/toolkit";
import type { Contact, Place } from "./requests.ts";
import { useWeekdaysOfOrg } from "./weekdays.ts";
import { DeliveryContactBox, DeliveryLocationEventBox } from "./widgets.ts";

declare module "#lib/utils" {
  interface Classes {
    "dpx.delivery.summary": typeof WOSummaryCard;
  }
}

export interface SummaryCardOptions extends PanelOptions {
  /** The engine of the page that the card heads. */
  delivery: DeliveryEngineImpl;
  extension?: ExtensionDefinition;
}

/** What a technician at the door wants to know of a work order: when, where, whom to ask and why. */
export class WOSummaryCard extends KLORPanel<SummaryCardOptions> {
  static override readonly options: PanelOptions & Record<string, unknown> = { cls: "dpx-summary" };

  readonly delivery!: DeliveryEngineImpl;
  readonly extension?: ExtensionDefinition;
  #place!: DeliveryLocationEventBox;
  #contact!: DeliveryContactBox;
  #purpose!: KLORTextField;
  #problem!: KLORTextAreaFieldExtended;
  /** Of several loads only the last one's answers count. */
  #loads = 0;

  /** Only work orders have the card. */
  static validator(page?: DPXPageMetaModel): boolean {
    return page?.getHeaderMetaModel().objectName === packageName("Service_Order__c");
  }

  getDeliveryEngine(): DeliveryEngineImpl {
    return this.delivery;
  }

  protected override prepare(settings: SummaryCardOptions): SummaryCardOptions {
    return { title: translate("TODO", "Summary"), ...super.prepare(settings) };
  }

  protected override initialize(): void {
    super.initialize();
    useWeekdaysOfOrg();
    this.#place = DeliveryLocationEventBox.create({ geoHandler: (place: Place) => this.onLocationGEO(place) });
    this.#contact = DeliveryContactBox.create({
      label: translate("TAG0038", "Contact"),
      contactHandler: () => this.onContactSelect(),
      smsHandler: (phone: string) => this.onContactSMS(phone),
      telHandler: (phone: string) => this.onContactTEL(phone),
    });
    this.#purpose = KLORTextField.create({
      cls: "dpx-summary-purpose",
      label: this.#labelOf("Purpose_of_Visit__c"),
      labelAlign: "top",
      readOnly: true,
    });
    this.#problem = KLORTextAreaFieldExtended.create({
      cls: "x-field-textarea-extended dpx-summary-problem",
      label: this.#labelOf("Problem_Description__c"),
      labelAlign: "top",
      readOnly: true,
      moreLink: translate("TODO", "more"),
      listeners: { onreadonlytap: (field: Field) => this.onTextAreaTap(field) },
    });
    this.add([this.#place, this.#contact, this.#purpose, this.#problem]);
  }

  /** Shows the order as the page has just read it. */
  async onDataUpdate(page: DPXPageModel): Promise<void> {
    const order = page.getData()!;
    const texts = order.getRawValues({ referenceValue: "value" });
    const text = (name: string) => String(texts[packageName(name)] ?? "");
    showText(this.#purpose, this.#choiceOf("Purpose_of_Visit__c", text("Purpose_of_Visit__c")));
    showText(this.#problem, text("Problem_Description__c"));
    this.#place.setLocation({
      name: text("Company__c"),
      street: text("Street__c"),
      city: text("City__c"),
      state: text("State__c"),
      zipcode: text("Zip__c"),
      country: text("Country__c"),
      latitude: text("Latitude__c"),
      longitude: text("Longitude__c"),
    });

    const load = ++this.#loads;
    const { Id: workOrderId = "", ...stored } = order.getRawValues({ referenceValue: "key" });
    const contactId = String(stored[packageName("Contact__c")] ?? "");
    const question = { contactId, contactName: text("Contact__c") };
    const [visit, contact] = await Promise.all([
      request(this.delivery, "DPXDELIVERY.EXTENSION.SUMMARYVIEW.GET_EVENT", { workOrderId }),
      contactId ? request(this.delivery, "DPXDELIVERY.EXTENSION.SUMMARYVIEW.GET_CONTACT", question) : ({} as Contact),
    ]);
    if (load !== this.#loads || this.isDestroyed) return;
    this.#place.setEventTime(visit);
    this.#contact.setValue(contact);
  }

  onContactSelect(): void {
    const contactId = this.#contact.getValue()?.Id;
    if (contactId) void openRecord(this.up(TransactionView)!, contactId);
  }

  onContactSMS(phone: string): void {
    request(this.delivery, "DPXDELIVERY.EXTENSION.SUMMARYVIEW.SMS_CONTACT", { phone });
  }

  onContactTEL(phone: string): void {
    request(this.delivery, "DPXDELIVERY.EXTENSION.SUMMARYVIEW.TEL_CONTACT", { phone });
  }

  onLocationGEO(location: Place): void {
    request(this.delivery, "DPXDELIVERY.EXTENSION.SUMMARYVIEW.GEO_LOCATION", { location });
  }

  /** Shows the whole text, of which the card may show the beginning only. */
  onTextAreaTap(field: Field): void {
    const view = this.up(TransactionView)!;
    if (view.__disabled) return;
    view.showViewInDialog({ view: "viewtext", options: { title: field.getLabel(), text: field.getValue() } });
  }

  #labelOf(fieldName: string): string {
    const page = this.delivery.getPageMetaData()!;
    return page.getFieldInfoFromName(packageName("Service_Order__c"), packageName(fieldName))?.label ?? "";
  }

  /** A choice as the technician's language calls it. */
  #choiceOf(fieldName: string, stored: string): string {
    const page = this.delivery.getPageMetaData()!;
    const choices = page.getPicklistValuesFromFieldName(packageName("Service_Order__c"), packageName(fieldName));
    return choices.find(({ value }) => value === stored)?.label ?? stored;
  }
}

function showText(field: KLORTextField | KLORTextAreaFieldExtended, text: string): void {
  field.setValue(text || translate("TAG0063", "Not Entered"));
  field.toggleCls("klor-empty-editor", !text);
}

const api = "com.tarvonel.client.dpxdelivery.ui.largemodern.summaryview.api";
define(`${api}.WOSummaryCard`, "dpx.delivery.summary", WOSummaryCard);
