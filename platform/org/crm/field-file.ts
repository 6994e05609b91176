import type { Field } from "#org/crm/objects";

/**
 * A field in the data files: "string 80"; a list of choices; or each choice with its label, or with the values of the other
 * field for which it is offered.
 */
export type FieldEntry = string | string[] | Record<string, string | (string | boolean)[]>;

interface Role {
  isName: boolean;
  isNumber: boolean;
  isRequired: boolean;
  isComputed: boolean;
}

/** Fields that only the org writes. */
const OWN_FIELDS = [
  "Id",
  "IsDeleted",
  "CreatedDate",
  "CreatedById",
  "LastModifiedDate",
  "LastModifiedById",
  "SystemModstamp",
];

/** The lengths of texts that have the same name in several objects. Others hold 255 characters, text areas 32000. */
const LENGTHS: Record<string, number> = {
  Name: 80,
  Phone: 40,
  ZAVAZ__SLA_Terms__c: 80,
  ZAVAZ__Street__c: 255,
  ZAVAZ__City__c: 80,
  ZAVAZ__Country__c: 80,
  ZAVAZ__State__c: 20,
  ZAVAZ__Zip__c: 20,
  ZAVAZ__Billing_Information__c: 1000,
  ZAVAZ__ChecklistMetaJSON__c: 131072,
  ZAVAZ__ChecklistJSON__c: 131072,
};
/** Digits after the point, by type or name. Others have two. */
const SCALES: Record<string, number> = { percent: 0, int: 0, ZAVAZ__Latitude__c: 6, ZAVAZ__Longitude__c: 6 };

/** Describes a field of an object. Takes all entries of the object, since one list may depend on another. */
export function createField(name: string, entries: Record<string, FieldEntry>, role: Role): Field {
  const { type, details, choices, dependsOn } = readEntry(entries[name]!);
  const isText = ["string", "textarea", "picklist", "multipicklist", "phone", "email", "url"].includes(type);
  const isNumeric = ["double", "currency", "percent", "int"].includes(type);
  const isReference = type === "reference";
  const isOwn = OWN_FIELDS.includes(name) || role.isNumber || role.isComputed;
  const size = details[0] === undefined ? undefined : Number(details[0]);
  const fitting = dependsOn === undefined ? undefined : valuesOf(entries[dependsOn]!);
  const length = isText ? (size ?? LENGTHS[name] ?? (type === "textarea" ? 32000 : 255)) : 0;
  const isLong = type === "textarea" && length > 255;
  return {
    name,
    label: labelOf(name),
    type,
    length,
    precision: isNumeric ? 18 : 0,
    scale: isNumeric ? (size ?? SCALES[name] ?? SCALES[type] ?? 2) : 0,
    nillable: !role.isRequired && name !== "Id",
    unique: name === "Id",
    createable: !isOwn,
    updateable: !isOwn,
    autoNumber: role.isNumber,
    calculated: role.isComputed,
    defaultedOnCreate: isOwn || name === "OwnerId" || type === "boolean",
    nameField: role.isName,
    referenceTo: isReference ? details : [],
    relationshipName: isReference ? name.replace(/__c$/, "__r").replace(/Id$/, "") : null,
    restrictedPicklist: false,
    filterable: !isLong,
    sortable: !isLong && type !== "multipicklist",
    dependentPicklist: dependsOn !== undefined,
    controllerName: dependsOn ?? null,
    picklistValues: choices.map(({ value, label, fits }) => ({
      value,
      label,
      active: true,
      ...(fitting && { validFor: bitsOf(fits.map((each) => fitting.indexOf(each))) }),
    })),
  };
}

interface Choice {
  value: string;
  label: string;
  /** The values of the controlling field for which this one is offered. */
  fits: (string | boolean)[];
}

function readEntry(entry: FieldEntry): { type: string; details: string[]; choices: Choice[]; dependsOn?: string } {
  const plain = (value: string): Choice => ({ value, label: value, fits: [] });
  if (Array.isArray(entry)) return { type: "picklist", details: [], choices: entry.map(plain) };
  if (typeof entry === "object") {
    const { dependsOn, ...values } = entry;
    const choices = Object.entries(values).map(([value, more]) =>
      typeof more === "string" ? { value, label: more, fits: [] } : { value, label: value, fits: more },
    );
    return { type: "picklist", details: [], choices, dependsOn: dependsOn as string | undefined };
  }
  const [, type = "", rest = ""] = /^(\S*) ?(.*)$/.exec(entry)!;
  const [, list] = /^\[(.*)\]$/.exec(rest) ?? [];
  if (list) return { type, details: [], choices: list.split(", ").map(plain) };
  return { type, details: rest ? rest.split(" ") : [], choices: [] };
}

/** The possible values of a controlling field, in order. */
function valuesOf(entry: FieldEntry): (string | boolean)[] {
  const { type, choices } = readEntry(entry);
  return type === "boolean" ? [false, true] : choices.map(({ value }) => value);
}

/** Sets the bits at these places, counted from the left. */
function bitsOf(places: number[]): string {
  const bits = Buffer.alloc(3);
  for (const place of places) bits[place >> 3]! |= 0x80 >> (place & 7);
  return bits.toString("base64");
}

/** Makes "Order Status" of "ZAVAZ__Order_Status__c", and "Start Date Time" of "StartDateTime". */
function labelOf(name: string): string {
  if (name === "ZAVAZ__Company__c") return "Account";
  return name
    .replace(/^ZAVAZ__|\d*__c$|(?<=.)Id$/g, "")
    .replaceAll("_", " ")
    .replace(/([a-z])([A-Z])/g, "$1 $2");
}
