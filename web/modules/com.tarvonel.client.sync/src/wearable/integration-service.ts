/*
 * Passes new events and orders on to a wearable device through an object that it looks up on the
 * global scope. The first record of a batch is turned into a flat notice of texts, whose "type"
 * says which of three kinds it is. An order leads to two notices: its own at once, and that of its
 * contact when the query for it has found one.
 */
import { BaseObject } from "#lib/api";
import { KLOR } from "#lib/utils";
import { sql, sqlName } from "#lib/utils/sql";
import { execQuery } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import type { SyncRecord } from "../sync-step/described-records.ts";

/** The texts of a notice. A watch or a pair of glasses finds them by these names. */
type Notice = Record<string, string | undefined>;

interface Wearable {
  notifyNewWorkOrder(number: string | undefined, notice: Notice): void;
}

/**
 * Serves both as the columns to query and as the order of preference: the first number that is
 * filled in goes into the notice.
 */
const PHONES = ["Phone", "MobilePhone", "HomePhone", "OtherPhone", "AssistantPhone"];

/** Tells the device that the technician wears, if any, about new work. */
export class IntegrationService extends BaseObject {
  readonly #logger = KLOR.getLoggingService().getLogger("INTEGRATION-API");

  /** Undefined if the technician wears none. */
  get wearable(): Wearable | undefined {
    return (globalThis as { KLORGlassInterface?: Wearable }).KLORGlassInterface;
  }

  /** Announces the first of the records. */
  notifyNewRecords(objectName: string, records?: readonly SyncRecord[]): void {
    // Read once into a local, so the check and the calls that follow use the same object.
    const { wearable } = this;
    const [record] = records ?? [];
    if (!wearable || !record) return;
    if (objectName === "Event") wearable.notifyNewWorkOrder(nameIn(record["What"]), eventNotice(record));
    if (objectName === "ZAVAZ__Service_Order__c") void this.#announceOrder(wearable, record);
  }

  /**
   * The query for the contact starts first but is awaited last, so a slow database doesn't hold up
   * the order's notice. Both notices carry the same number, by which they belong together.
   */
  async #announceOrder(wearable: Wearable, order: SyncRecord): Promise<void> {
    const number = textOf(order["Name"]);
    const contact = this.#findContact(textOf(order["ZAVAZ__Contact__c"]));
    this.#logger.info("Notifying new workorder!");
    wearable.notifyNewWorkOrder(number, orderNotice(order));
    const found = await contact;
    if (found) wearable.notifyNewWorkOrder(number, contactNotice(found));
  }

  /**
   * Resolves to undefined for a missing id, an unknown contact and a failed query alike. As it
   * never rejects, a failure costs the contact's notice but not the order's.
   */
  async #findContact(id?: string): Promise<SyncRecord | undefined> {
    const query = sql`SELECT Id, LastName, FirstName, Title, ${PHONES.map(sqlName)}, Email FROM Contact WHERE Id = ${id}`;
    try {
      const [contact] = id ? await execQuery<SyncRecord>({ query }) : [];
      return contact;
    } catch {
      return undefined;
    }
  }
}

function eventNotice(event: SyncRecord): Notice {
  return {
    type: "event",
    woStartDateTime: textOf(event["StartDateTime"]),
    woReminderDateTime: textOf(event["ReminderDateTime"]),
    woEndDateTime: textOf(event["EndDateTime"]),
    woSummary: textOf(event["Subject"]),
  };
}

function orderNotice(order: SyncRecord): Notice {
  // Adds the prefix and suffix of the column: "City" reads ZAVAZ__City__c.
  const field = (name: string) => textOf(order[`ZAVAZ__${name}__c`]);
  return {
    type: "workorder",
    woType: field("Order_Type"),
    woStatus: field("Order_Status"),
    woProduct: nameIn(order["ZAVAZ__Product__r"]),
    woDescription: field("Problem_Description"),
    woCompany: nameIn(order["ZAVAZ__Company__r"]),
    woStreet: field("Street"),
    woCity: field("City"),
    woState: field("State"),
    woCountry: field("Country"),
    woPostalCode: field("Zip"),
  };
}

function contactNotice(contact: SyncRecord): Notice {
  // Skips empty texts as well as missing values: with Phone null, MobilePhone "" and HomePhone
  // "555", the result is "555".
  const phone = PHONES.map((name) => textOf(contact[name])).find(Boolean);
  return {
    type: "contact",
    woContactFirstName: textOf(contact["FirstName"]),
    woContactLastName: textOf(contact["LastName"]),
    woContactTitle: textOf(contact["Title"]),
    woContactEmail: textOf(contact["Email"]),
    woContactPhone: phone ?? "No phone number provided",
  };
}

/**
 * Only null and undefined count as missing. Zero becomes "0", and an empty text stays empty.
 */
function textOf(value: unknown): string | undefined {
  return value === undefined || value === null ? undefined : String(value);
}

/**
 * A reference that is null or missing gives undefined, so the notice is still sent without that
 * name.
 */
function nameIn(reference: unknown): string | undefined {
  return textOf((reference as { Name?: unknown } | undefined)?.Name);
}

declare module "#lib/core" {
  interface Services {
    "com.tarvonel.client.integration": IntegrationService;
  }
}

KLOR.Package("com.tarvonel.client.sync.integration").Class("IntegrationService", IntegrationService);
