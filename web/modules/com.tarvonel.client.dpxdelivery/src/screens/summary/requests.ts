/** The card's requests and their answers. */
import "#modules/com.tarvonel.client.mvc/src/api";

export interface PhoneNumber {
  /** The label of the contact's field. */
  label: string;
  value: string;
}

/** The contact person. If the contact isn't on the device, only the name is known. */
export interface Contact {
  Id?: string;
  Name?: string;
  phoneContacts?: PhoneNumber[];
  /** The other fields of the contact's record. */
  [field: string]: unknown;
}

/** When the technician is expected, as the card shows it. */
export interface VisitTime {
  time: string;
  date: string;
}

/** Where the work is. */
export interface Place {
  /** The customer. */
  name?: string;
  street?: string;
  city?: string;
  state?: string;
  zipcode?: string;
  country?: string;
  latitude?: string;
  longitude?: string;
}

declare module "#modules/com.tarvonel.client.mvc/src/api" {
  interface Requests {
    "DPXDELIVERY.EXTENSION.SUMMARYVIEW.GET_CONTACT": {
      ask: { contactId?: string; contactName?: string };
      answer: Contact;
    };
    "DPXDELIVERY.EXTENSION.SUMMARYVIEW.GET_LOCATION": { ask: Place; answer: Place };
    /** False if there is no appointment. */
    "DPXDELIVERY.EXTENSION.SUMMARYVIEW.GET_EVENT": { ask: { workOrderId?: string }; answer: VisitTime | false };
    "DPXDELIVERY.EXTENSION.SUMMARYVIEW.SMS_CONTACT": { ask: { phone?: string } };
    "DPXDELIVERY.EXTENSION.SUMMARYVIEW.TEL_CONTACT": { ask: { phone?: string } };
    "DPXDELIVERY.EXTENSION.SUMMARYVIEW.GEO_LOCATION": { ask: { location?: Place } };
  }
}
