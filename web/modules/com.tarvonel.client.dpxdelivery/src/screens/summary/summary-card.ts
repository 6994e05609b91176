/*
 * Builds the card from a place box, a contact box and two text fields, and fills them whenever the
 * page delivers an order. `onDataUpdate` shows the order's own texts at once, then asks for the
 * place, the appointment and the contact through the engine of the page. A counter discards
 * answers that belong to an earlier load or reach a destroyed card. Taps travel the other way: the
 * boxes call the handlers set in `initialize`, which open the contact's record or send a request
 * to the device.
 */
import { KLOR, packageName, withFallback } from "#lib/utils";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import { translatePage } from "#toolkit/core/texts";
import { KLORPanel } from "#toolkit/shared/controls";
import { KLORTextAreaField, KLORTextField } from "#toolkit/shared/form";
import type { Defaults, PanelOptions, TextFieldOptions } from "#toolkit/toolkit";
import type { DeliveryEngineImpl, DPXPageMetaModel, DPXPageModel, ExtensionDefinition } from "../../engine.ts";
import { openRecord } from "../open-record.ts";
import { TransactionView } from "../transaction-view.ts";
import { DeliveryContactBox } from "./contact-box.ts";
import { DeliveryLocationEventBox } from "./location-event-box.ts";
import type { Contact, Place } from "./requests.ts";
import { useWeekdaysOfOrg } from "./weekdays.ts";

declare module "#lib/utils" {
  interface Classes {
    "dpx.delivery.summary": typeof SummaryCard;
  }
}

export interface SummaryCardOptions extends PanelOptions {
  extension?: ExtensionDefinition;
}

/** What a technician at the customer's door needs to know about a work order: time, place, contact and problem. */
export abstract class SummaryCard extends KLORPanel<SummaryCardOptions> {
  static override readonly options: Defaults<SummaryCard> = { ...KLORPanel.options, cls: "dpx-summary" };

  readonly extension?: ExtensionDefinition;
  /**
   * These four are created in `initialize`, so nothing may use them before that.
   */
  #place!: DeliveryLocationEventBox;
  #contact!: DeliveryContactBox;
  #purpose!: KLORTextField;
  #problem!: KLORTextAreaField;
  /** A counter, so that only the results of the latest load are shown. */
  #loads = 0;

  /** Only work orders have the card. */
  static validator(page?: DPXPageMetaModel): boolean {
    return page?.getHeaderMetaModel().objectName === packageName("Service_Order__c");
  }

  /** The engine of the page that the card belongs to. */
  abstract getDeliveryEngine(): DeliveryEngineImpl;

  /**
   * The labels come from the page's metadata, so the engine and its metadata must be available by
   * now.
   */
  override initialize(): void {
    super.initialize();
    useWeekdaysOfOrg();
    // The handlers are arrow functions that call methods of the card, so a subclass can override
    // what a tap does.
    this.#place = DeliveryLocationEventBox.create({ geoHandler: (place: Place) => this.onLocationGEO(place) });
    this.#contact = DeliveryContactBox.create({
      label: translatePage("TAG0038", "Contact"),
      contactHandler: () => void this.onContactSelect(),
      smsHandler: (phone: string) => this.onContactSMS(phone),
      telHandler: (phone: string) => this.onContactTEL(phone),
    });
    this.#purpose = KLORTextField.create({
      cls: "dpx-summary-purpose",
      label: this.#labelOf("Purpose_of_Visit__c"),
      labelAlign: "top",
      readOnly: true,
    });
    // Goes through a method so that a subclass can supply a different field.
    this.#problem = this.__createProblem({
      cls: "dpx-summary-problem",
      label: this.#labelOf("Problem_Description__c"),
      labelAlign: "top",
      readOnly: true,
    });
    this.add([this.#place, this.#contact, this.#purpose, this.#problem]);
  }

  /** The field for the problem description, which may be long. */
  protected __createProblem(settings: TextFieldOptions): KLORTextAreaField {
    return KLORTextAreaField.create(settings);
  }

  /** Shows the order after the page has loaded or reloaded it. */
  async onDataUpdate(page: DPXPageModel): Promise<void> {
    const order = page.getData()!;
    // Raw values are read twice: here references give their display text, further down their key.
    // `Contact__c` is therefore the contact's name in `texts` and its Id in `stored`.
    const texts = order.getRawValues({ referenceValue: "value" });
    // Missing fields become "", so the code below needs no checks for null.
    const text = (name: string) => String(texts[packageName(name)] ?? "");
    showText(this.#purpose, this.#choiceOf("Purpose_of_Visit__c", text("Purpose_of_Visit__c")));
    showText(this.#problem, text("Problem_Description__c"));
    const stated = {
      name: text("Company__c"),
      street: text("Street__c"),
      city: text("City__c"),
      state: text("State__c"),
      zipcode: text("Zip__c"),
      country: text("Country__c"),
      latitude: text("Latitude__c"),
      longitude: text("Longitude__c"),
    };

    const engine = this.getDeliveryEngine();
    // If a reload starts while load 1 is waiting, the counter goes to 2, and the late answers of
    // load 1 no longer match.
    const load = ++this.#loads;
    const { Id: workOrderId = "", ...stored } = order.getRawValues({ referenceValue: "key" });
    const contactId = String(stored[packageName("Contact__c")] ?? "");
    const question = { contactId, contactName: text("Contact__c") };
    const isLatest = () => load === this.#loads && !this.isDestroyed;
    // not awaited with the others: if the office has replaced this operation, the answer may take a while
    const place = request(engine, "DPXDELIVERY.EXTENSION.SUMMARYVIEW.GET_LOCATION", stated);
    // If the request fails, the address from the order is shown instead.
    void withFallback(place, () => stated).then((known) => isLatest() && this.#place.setLocation(known));
    // Visit and contact are requested side by side and shown together. An order without a contact
    // sends no request: the empty object makes the contact box show "Not Entered".
    const [visit, contact] = await Promise.all([
      request(engine, "DPXDELIVERY.EXTENSION.SUMMARYVIEW.GET_EVENT", { workOrderId }),
      contactId ? request(engine, "DPXDELIVERY.EXTENSION.SUMMARYVIEW.GET_CONTACT", question) : ({} as Contact),
    ]);
    if (!isLatest()) return;
    this.#place.setEventTime(visit);
    this.#contact.setValue(contact);
  }

  async onContactSelect(): Promise<void> {
    const contactId = this.#contact.getFullValue()?.Id;
    // Ends quietly if the contact has no Id or its record could be opened. The warning below is
    // for a contact that has an Id but couldn't be opened.
    if (!contactId || (await openRecord(this.up(TransactionView)!, contactId))) return;
    KLOR.getLoggingService().getLogger("dpxdelivery.ui.summaryview").warning("No view process found for Contact");
  }

  /**
   * The number has already been chosen in the contact box. The request goes through the page's
   * engine, like those that load data.
   */
  onContactSMS(phone: string): void {
    request(this.getDeliveryEngine(), "DPXDELIVERY.EXTENSION.SUMMARYVIEW.SMS_CONTACT", { phone });
  }

  onContactTEL(phone: string): void {
    request(this.getDeliveryEngine(), "DPXDELIVERY.EXTENSION.SUMMARYVIEW.TEL_CONTACT", { phone });
  }

  onLocationGEO(location: Place): void {
    request(this.getDeliveryEngine(), "DPXDELIVERY.EXTENSION.SUMMARYVIEW.GEO_LOCATION", { location });
  }

  /**
   * A field that the metadata doesn't know gets an empty label instead of an error.
   */
  #labelOf(fieldName: string): string {
    const page = this.getDeliveryEngine().getPageMetaData()!;
    return page.getFieldInfoFromName(packageName("Service_Order__c"), packageName(fieldName))?.label ?? "";
  }

  /** The label of a choice in the technician's language. */
  #choiceOf(fieldName: string, stored: string): string {
    const page = this.getDeliveryEngine().getPageMetaData()!;
    const choices = page.getPicklistValuesFromFieldName(packageName("Service_Order__c"), packageName(fieldName));
    // A stored value that is no longer among the choices is shown as it is.
    return choices.find(({ value }) => value === stored)?.label ?? stored;
  }
}

/**
 * The placeholder is set as the field's value, so the style class is what marks the field as
 * empty.
 */
function showText(field: KLORTextField | KLORTextAreaField, text: string): void {
  field.setValue(text || translatePage("TAG0063", "Not Entered"));
  field.toggleCls("klor-empty-editor", !text);
}
