/** The card with what a technician at the customer's door needs to know about a work order. */
import { KLOR } from "#lib/utils";
import { type RequestName, relay } from "#modules/com.tarvonel.client.mvc/src/api";
import { define } from "#toolkit/toolkit";
import { DeliveryContactBox } from "./summary/contact-box.ts";
import { DeliveryDateBox } from "./summary/date-box.ts";
import { GEOLocation, SMSContact, TELContact } from "./summary/device-actions.ts";
import { GetContact } from "./summary/get-contact.ts";
import { GetEvent } from "./summary/get-event.ts";
import { GetLocation } from "./summary/get-location.ts";
import { DeliveryLocationBox } from "./summary/location-box.ts";
import { DeliveryLocationEventBox } from "./summary/location-event-box.ts";
import { PhonePopup } from "./summary/phone-choice.ts";
import type { SummaryCard } from "./summary/summary-card.ts";

export * from "./summary/summary-card.ts";

/**
 * Each key becomes the name of a class in the module's `operations` package, and `relayed` below
 * must have the same keys.
 */
const operations = { GetContact, GetLocation, GetEvent, SMSContact, TELContact, GEOLocation };
/**
 * Maps each operation to the request it stands for. `satisfies` makes the compiler reject a
 * missing key, an extra key or a request name that `RequestName` doesn't list, so a new operation
 * has to be entered in both objects.
 */
const relayed = {
  GetContact: "DPXDELIVERY.EXTENSION.SUMMARYVIEW.GET_CONTACT",
  GetLocation: "DPXDELIVERY.EXTENSION.SUMMARYVIEW.GET_LOCATION",
  GetEvent: "DPXDELIVERY.EXTENSION.SUMMARYVIEW.GET_EVENT",
  SMSContact: "DPXDELIVERY.EXTENSION.SUMMARYVIEW.SMS_CONTACT",
  TELContact: "DPXDELIVERY.EXTENSION.SUMMARYVIEW.TEL_CONTACT",
  GEOLocation: "DPXDELIVERY.EXTENSION.SUMMARYVIEW.GEO_LOCATION",
} satisfies Record<keyof typeof operations, RequestName>;

/** Registers the card, its parts and its requests under the module that a page loads. */
export function nameSummary(module: string, card: typeof SummaryCard): void {
  // The caller passes the class because `SummaryCard` is abstract: a subclass has to supply
  // `getDeliveryEngine`.
  define(`${module}.api.WOSummaryCard`, "dpx.delivery.summary", card);
  define(`${module}.widgets.DeliveryContactBox`, "dpx.delivery.contactbox", DeliveryContactBox);
  // The second name gets an empty subclass, so the two registrations don't share one class. Its
  // behaviour is entirely inherited.
  define(`${module}.widgets.DeliveryContactBox1`, "dpx.delivery.contactbox1", class extends DeliveryContactBox {});
  define(`${module}.widgets.DeliveryDateBox`, "dpx.delivery.datebox", DeliveryDateBox);
  define(`${module}.widgets.DeliveryLocationBox`, "dpx.delivery.locationbox", DeliveryLocationBox);
  define(`${module}.widgets.DeliveryLocationEventBox`, "dpx.delivery.eventlocation", DeliveryLocationEventBox);
  define(`${module}.widgets.PhonePopup`, "dpx.delivery.phonenumbers", PhonePopup);
  // With the module "a.b", this registers `GetContact` in the package "a.b.operations".
  for (const [name, operation] of Object.entries(operations)) {
    KLOR.Package(`${module}.operations`).Class(name, operation);
  }
  // The short names are the same as above, but in a package of their own: "a.b.commands" holds
  // what `relay` makes of the request name, "a.b.operations" the operation itself.
  for (const [name, operationId] of Object.entries(relayed)) {
    KLOR.Package(`${module}.commands`).Class(name, relay(operationId));
  }
}
