/*
 * Reads a contact's record together with the description of its object, and collects the phone
 * numbers by field type instead of by fixed field names. Without an Id, or if reading fails, the
 * answer is just the name that the order gave.
 */
import { type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { Data, MetaData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import type { Contact } from "./requests.ts";

type Question = Ask<"DPXDELIVERY.EXTENSION.SUMMARYVIEW.GET_CONTACT">;

/** Returns the whole contact, with all phone numbers. */
export class GetContact extends Operation<"DPXDELIVERY.EXTENSION.SUMMARYVIEW.GET_CONTACT"> {
  protected override async perform({ contactId, contactName }: Question): Promise<Contact> {
    if (!contactId) return { Name: contactName };
    const [contact, { fields }] = await Promise.all([
      Data.getRecord({ Id: contactId }),
      MetaData.describeObject({ objectName: MetaData.getTableForId(contactId) ?? "" }),
    ]);
    contact.unwrapReferences();
    // Fields of type "phone" that are empty in this record are left out, so each entry has a
    // number to call.
    const numbers = fields.filter(({ name, type }) => type === "phone" && contact[name]);
    const phoneContacts = numbers.map(({ name, label }) => ({ label: label || name, value: String(contact[name]) }));
    // Sorted by label, so "Mobile Phone" comes before "Phone" whatever the order of the fields.
    phoneContacts.sort((a, b) => a.label.localeCompare(b.label));
    return Object.assign(contact, { phoneContacts });
  }

  /** For a contact that isn't on the device. */
  protected override recover(_reason: unknown, { contactName }: Question): Contact {
    return { Name: contactName };
  }
}
