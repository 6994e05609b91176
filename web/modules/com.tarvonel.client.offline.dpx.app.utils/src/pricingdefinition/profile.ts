import type { Row } from "#modules/com.tarvonel.client.offline.sal.model/src/tables";
import type { PricedOrder } from "./priced-order.ts";
import type { PricingEntry } from "./pricing-definition.ts";
import { logger, read } from "./read.ts";

const RECORD_TYPES = ["Estimate", "Usage/Consumption"];
/** The settings that name the price books of each record type. */
const BOOKS = {
  parts: { Estimate: "WORD005_SET006", "Usage/Consumption": "WORD005_SET004" },
  labour: { Estimate: "WORD005_SET018", "Usage/Consumption": "WORD005_SET017" },
};
const LABOUR_PRICES = "WORD005_SET019";
const ENTITLEMENT_CHECK = "WORD005_SET020";

/** What the technician's profile says of prices. */
export interface Profile {
  settings: Map<string, string>;
  /** Ids of the record types of lines, by name. */
  recordTypes: Map<string, string>;
  /** Whether labour is priced like parts, by its product. */
  pricesLabourByProduct: boolean;
  /** Only the text "false" spares the check. */
  sparesEntitlementCheck: boolean;
}

export interface PriceBooks {
  entries: PricingEntry[];
  /** Their ids. */
  parts: string[];
  labour: string[];
}

type Book = Pick<Row<"Pricebook2">, "Id" | "Name">;

export async function readProfile(): Promise<Profile> {
  const names = [...Object.values(BOOKS.parts), ...Object.values(BOOKS.labour), LABOUR_PRICES, ENTITLEMENT_CHECK];
  const [settings, recordTypes] = await Promise.all([
    read<Row<"MobileDeviceSettings">>("SELECT setting_id, value FROM MobileDeviceSettings WHERE setting_id IN (?)", [
      names,
    ]),
    read<Row<"RecordType">>("SELECT Id, Name FROM RecordType WHERE SobjectType = 'ZAVAZ__Service_Order_Line__c'", []),
  ]);
  const values = new Map(settings.map(({ setting_id, value }) => [setting_id, value]));
  logger().info(`${ENTITLEMENT_CHECK} is set to ${values.get(ENTITLEMENT_CHECK) ?? ""}`);
  return {
    settings: values,
    recordTypes: new Map(recordTypes.map(({ Id, Name }) => [Name, Id])),
    pricesLabourByProduct: values.get(LABOUR_PRICES) === "Product price book",
    sparesEntitlementCheck: values.get(ENTITLEMENT_CHECK) === "false",
  };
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

/** The price books that the settings name. `parts` and `activities` are what they will be asked for. */
export async function findStandardBooks(
  { settings, recordTypes }: Profile,
  { parts, activities }: Pick<PricedOrder, "parts" | "activities">,
): Promise<PriceBooks> {
  const names = [...Object.values(BOOKS.parts), ...Object.values(BOOKS.labour)].flatMap((id) => settings.get(id) ?? []);
  if (names.length === 0 || parts.length + activities.length === 0) return { entries: [], parts: [], labour: [] };
  const [partsBooks, labourBooks] = await Promise.all([
    parts.length === 0
      ? []
      : read<Book>("SELECT Id, Name FROM Pricebook2 WHERE Name IN (?) AND IsActive = 'true'", [names]),
    activities.length === 0
      ? []
      : read<Book>("SELECT Id, Name FROM ZAVAZ__Service_Pricebook__c WHERE Name IN (?) AND ZAVAZ__Active__c = 'true'", [
          names,
        ]),
  ]);
  const byRecordType = (books: Book[], named: Record<string, string>) =>
    books.flatMap(({ Id, Name }) =>
      Object.entries(named)
        .filter(([, setting]) => settings.get(setting) === Name)
        .map(([recordType]) => ({ key: recordTypes.get(recordType), value: Id })),
    );
  return {
    entries: [
      { key: "RECORDTYPEINFO_PARTS", valueMap: byRecordType(partsBooks, BOOKS.parts) },
      { key: "RECORDTYPEINFO_LABOR", valueMap: byRecordType(labourBooks, BOOKS.labour) },
    ],
    parts: partsBooks.map(({ Id }) => Id),
    labour: labourBooks.map(({ Id }) => Id),
  };
}

/** A contract's own price books hold for all record types. */
export function contractBookEntries(
  { recordTypes }: Profile,
  { parts, labour }: Pick<PriceBooks, "parts" | "labour">,
): PricingEntry[] {
  const forAll = (value: string) => RECORD_TYPES.map((name) => ({ key: recordTypes.get(name), value }));
  return [
    ...parts.map((book) => ({ key: "RECORDTYPEINFO_PARTS_CONTRACT" as const, valueMap: forAll(book) })),
    ...labour.map((book) => ({ key: "RECORDTYPEINFO_LABOR_CONTRACT" as const, valueMap: forAll(book) })),
  ];
}
