/** What the card asks the device, each with the command that passes it on. */
import { KLOR } from "#lib/utils";
import { type RequestName, relay } from "#modules/com.tarvonel.client.mvc/src/api";
import { GEOLocation, SMSContact, TELContact } from "./operations/device-actions.ts";
import { GetContact } from "./operations/get-contact.ts";
import { GetEvent } from "./operations/get-event.ts";
import { GetLocation } from "./operations/get-location.ts";

const MODULE = "com.tarvonel.client.dpxdelivery.ui.largemodern.summaryview";
const operations = { GetContact, GetLocation, GetEvent, SMSContact, TELContact, GEOLocation };
/**
 * The type check demands an entry for each key of operations and refuses names that aren't there,
 * so a new operation doesn't compile until its request name is added.
 */
const relayed = {
  GetContact: "DPXDELIVERY.EXTENSION.SUMMARYVIEW.GET_CONTACT",
  GetLocation: "DPXDELIVERY.EXTENSION.SUMMARYVIEW.GET_LOCATION",
  GetEvent: "DPXDELIVERY.EXTENSION.SUMMARYVIEW.GET_EVENT",
  SMSContact: "DPXDELIVERY.EXTENSION.SUMMARYVIEW.SMS_CONTACT",
  TELContact: "DPXDELIVERY.EXTENSION.SUMMARYVIEW.TEL_CONTACT",
  GEOLocation: "DPXDELIVERY.EXTENSION.SUMMARYVIEW.GEO_LOCATION",
} satisfies Record<keyof typeof operations, RequestName>;

for (const [name, operation] of Object.entries(operations)) {
  KLOR.Package(`${MODULE}.operations`).Class(name, operation);
}
// The same short name is registered in two packages: GetEvent under operations is the class that
// does the work, GetEvent under commands is what relay makes from the request name.
for (const [name, operationId] of Object.entries(relayed)) {
  KLOR.Package(`${MODULE}.commands`).Class(name, relay(operationId));
}
