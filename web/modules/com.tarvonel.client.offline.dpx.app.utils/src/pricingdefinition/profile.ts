import { sql } from "#lib/utils/sql";
import type { Row } from "#modules/com.tarvonel.client.offline.sal.model/src/tables";
import type { PricingEntry } from "./pricing-definition.ts";
import { inForce, logger, orgName, orgSql, read } from "./read.ts";

/** The record types of lines that have a price. */
export const RECORD_TYPES = ["Estimate", "Usage/Consumption"];

/** The settings that name the price books of each record type. */
export const BOOKS = {
  parts: { Estimate: "WORD005_SET006", "Usage/Consumption": "WORD005_SET004" },
  labour: { Estimate: "WORD005_SET018", "Usage/Consumption": "WORD005_SET017" },
};
const BOOK_SETTINGS = [...Object.values(BOOKS.parts), ...Object.values(BOOKS.labour)];
const LABOUR_PRICES = "WORD005_SET019";
const ENTITLEMENT_CHECK = "WORD005_SET020";

/** Parts and labour have different kinds of price books. */
export type BookTable = "Pricebook2" | "ZAVAZ__Service_Pricebook__c";
export type Book = Pick<Row<"Pricebook2">, "Id" | "Name">;

/** The settings for prices in the technician's profile. */
export interface Profile {
  settings: Map<string, string>;
  /** The ids of the record types of lines, by name. */
  recordTypes: Map<string, string>;
  namesBooks: boolean;
  /** The price books that the settings name. */
  books: { parts: Book[]; labour: Book[] };
  /** Whether the price of labour depends on its product, as for parts. */
  pricesLabourByProduct: boolean;
  /** The check is skipped only if the setting is the text "false". */
  sparesEntitlementCheck: boolean;
}

export async function readProfile(): Promise<Profile> {
  const isNamed = sql`Name COLLATE NOCASE IN (
    SELECT trim(value) FROM MobileDeviceSettings WHERE setting_id IN (${BOOK_SETTINGS}))`;
  const readBooks = (table: BookTable) => {
    const from = orgName(table);
    return read<Book>(
      inForce(table, (isInForce) => sql`SELECT Id, Name FROM ${from} WHERE ${isInForce} AND ${isNamed}`),
    );
  };
  const [found, recordTypes, parts, labour] = await Promise.all([
    read<Row<"MobileDeviceSettings">>(
      sql`SELECT setting_id, value FROM MobileDeviceSettings
        WHERE setting_id IN (${[...BOOK_SETTINGS, LABOUR_PRICES, ENTITLEMENT_CHECK]})`,
    ),
    read<Row<"RecordType">>(orgSql`SELECT Id, Name FROM RecordType WHERE SobjectType = 'ZAVAZ__Service_Order_Line__c'`),
    readBooks("Pricebook2"),
    readBooks("ZAVAZ__Service_Pricebook__c"),
  ]);
  const values = new Map(found.map(({ setting_id, value }) => [setting_id, value]));
  logger().info(`${ENTITLEMENT_CHECK} is set to ${values.get(ENTITLEMENT_CHECK) ?? ""}`);
  return {
    settings: values,
    recordTypes: new Map(recordTypes.map(({ Id, Name }) => [Name, Id])),
    namesBooks: BOOK_SETTINGS.some((id) => values.has(id)),
    books: { parts, labour },
    pricesLabourByProduct: values.get(LABOUR_PRICES) === "Product price book",
    sparesEntitlementCheck: values.get(ENTITLEMENT_CHECK) === "false",
  };
}

/** People type the names of price books into settings, and the org ignores capitals. */
export function isBookOf(setting: string | undefined, { Name }: Book): boolean {
  return setting?.trim().toLowerCase() === Name.toLowerCase();
}

export function profileEntries({ settings, recordTypes }: Profile): PricingEntry[] {
  return [
    {
      key: "SETTINGS",
      valueMap: [
        { key: LABOUR_PRICES, value: settings.get(LABOUR_PRICES) },
        { key: ENTITLEMENT_CHECK, value: settings.get(ENTITLEMENT_CHECK) ?? "" },
      ],
    },
    {
      key: "RECORDTYPEDEFINITION",
      valueMap: RECORD_TYPES.map((key) => ({ key, value: recordTypes.get(key) })),
    },
  ];
}
