import { type Table, tables } from "#modules/com.tarvonel.client.offline.sal.model/src/tables";
import { fullId } from "#org/crm/ids";
import type { CrmObject, Field, RecordType } from "#org/crm/objects";

/** An object in data/objects.yaml. */
export interface Entry {
  prefix: string;
  label: string;
  plural?: string;
  namedBy?: string;
  numbered?: string;
  internal?: true;
  needs?: string[];
  required?: string[];
  fields?: Record<string, FieldEntry>;
  recordTypes?: Record<string, { name: string; label?: string } & Record<string, string[]>>;
}
/** "string 80", a list of what can be chosen, the values with their labels, or with the values they depend on. */
type FieldEntry = string | string[] | Record<string, string | (string | boolean)[]>;

const MASTER: RecordType = { id: fullId("012#0"), name: "Master", label: "Master", choices: {} };

/** Fields that the org alone writes. */
const OWN_FIELDS = [
  "Id",
  "IsDeleted",
  "CreatedDate",
  "CreatedById",
  "LastModifiedDate",
  "LastModifiedById",
  "SystemModstamp",
];

const EVERY_OBJECT = { Id: "id", Name: "string", OwnerId: "reference User" };
const HISTORY = {
  IsDeleted: "boolean",
  CreatedDate: "datetime",
  CreatedById: "reference User",
  LastModifiedDate: "datetime",
  LastModifiedById: "reference User",
  SystemModstamp: "datetime",
};

/** Sizes of texts that have the same name in several objects. Others hold 255 characters, text areas 32000. */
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
const SCALES: Record<string, number> = { percent: 0, int: 0, ZAVAZ__Latitude__c: 6, ZAVAZ__Longitude__c: 6 };

/** Joins what every client knows of an object with what the org says about it. */
export function createObject(name: string, entry: Entry): CrmObject {
  const { prefix, label, plural = `${label}s`, namedBy: nameField = "Name", numbered, needs = [] } = entry;
  const recordTypes = Object.entries(entry.recordTypes ?? {}).map(([id, { name, label = name, ...choices }]) => ({
    id,
    name,
    label,
    choices: choices as Record<string, string[]>,
  }));
  const definitions: Record<string, FieldEntry> = {
    ...EVERY_OBJECT,
    ...(recordTypes.length > 0 && { RecordTypeId: "reference RecordType" }),
    ...knownFields(name),
    ...entry.fields,
    ...HISTORY,
  };
  if (nameField !== "Name") delete definitions["Name"];

  const fields = Object.entries(definitions).map(([field, definition]) =>
    createField(field, definition, {
      isName: field === nameField,
      isNumber: field === nameField && numbered !== undefined,
      isRequired: entry.required?.includes(field) ?? false,
    }),
  );
  for (const field of fields) if (field.dependentPicklist) tellWhatFits(field, definitions[field.name]!, fields);
  const byName = new Map(fields.map((field) => [field.name, field]));
  const byLowerCase = new Map(fields.map((field) => [field.name.toLowerCase(), field]));
  return {
    name,
    keyPrefix: prefix,
    label,
    labelPlural: plural,
    fields,
    field: (name) => byName.get(name) ?? byLowerCase.get(name.toLowerCase()),
    nameField,
    numbered,
    needs,
    recordTypes: [...recordTypes, MASTER],
    isInternal: entry.internal ?? false,
  };
}

/** What clients know of the object anyway. */
function knownFields(object: string): Record<string, string> {
  const { columns = {} } = (tables as Record<string, Table>)[object] ?? {};
  return Object.fromEntries(
    Object.entries(columns)
      .filter(([name]) => name !== "Id")
      .map(([name, { sftype, referenceTo = [] }]) => [name, [sftype, ...referenceTo].join(" ")]),
  );
}

function createField(
  name: string,
  entry: FieldEntry,
  { isName, isNumber, isRequired }: { isName: boolean; isNumber: boolean; isRequired: boolean },
): Field {
  const { type, details, picklistValues, dependsOn } = readEntry(entry);
  const size = Number(details[0]) || undefined;
  const isText = ["string", "textarea", "picklist", "multipicklist", "phone", "email", "url"].includes(type);
  const isNumeric = ["double", "currency", "percent", "int"].includes(type);
  const isOwn = OWN_FIELDS.includes(name) || isNumber;
  return {
    name,
    label: labelOf(name),
    type,
    length: isText ? (size ?? LENGTHS[name] ?? (type === "textarea" ? 32000 : 255)) : 0,
    precision: isNumeric ? 18 : 0,
    scale: isNumeric ? (details[0] ? Number(details[0]) : (SCALES[name] ?? SCALES[type] ?? 2)) : 0,
    nillable: !isRequired && name !== "Id",
    unique: name === "Id",
    createable: !isOwn,
    updateable: !isOwn,
    autoNumber: isNumber,
    calculated: false,
    defaultedOnCreate: isOwn || name === "OwnerId" || type === "boolean",
    nameField: isName,
    referenceTo: type === "reference" ? details : [],
    relationshipName: type === "reference" ? name.replace(/__c$/, "__r").replace(/Id$/, "") : null,
    restrictedPicklist: false,
    dependentPicklist: dependsOn !== undefined,
    controllerName: dependsOn ?? null,
    picklistValues,
  };
}

function readEntry(entry: FieldEntry) {
  const values = (labels: [string, string][]) => labels.map(([value, label]) => ({ value, label, active: true }));
  if (Array.isArray(entry)) {
    return { type: "picklist", details: [], picklistValues: values(entry.map((value) => [value, value])) };
  }
  if (typeof entry === "object") {
    const { dependsOn, ...choices } = entry;
    const labels = Object.entries(choices).map(([value, label]): [string, string] => [
      value,
      typeof label === "string" ? label : value,
    ]);
    return {
      type: "picklist",
      details: [],
      picklistValues: values(labels),
      dependsOn: dependsOn as string | undefined,
    };
  }
  const [, type = "", rest = ""] = /^(\S*) ?(.*)$/.exec(entry)!;
  const [, list] = /^\[(.*)\]$/.exec(rest) ?? [];
  if (list) return { type, details: [], picklistValues: values(list.split(", ").map((value) => [value, value])) };
  return { type, details: rest ? rest.split(" ") : [], picklistValues: [] };
}

/** Marks each value with the values of the other field that it fits, as bits from the left. */
function tellWhatFits(field: Field, entry: FieldEntry, fields: Field[]): void {
  const controller = fields.find(({ name }) => name === field.controllerName)!;
  const order = controller.type === "boolean" ? [false, true] : controller.picklistValues.map(({ value }) => value);
  for (const choice of field.picklistValues) {
    const bits = Buffer.alloc(3);
    for (const fitting of (entry as Record<string, (string | boolean)[]>)[choice.value]!) {
      const at = order.indexOf(fitting as never);
      bits[at >> 3]! |= 0x80 >> (at & 7);
    }
    choice.validFor = bits.toString("base64");
  }
}

/** "ZAVAZ__Order_Status__c" is called "Order Status", "StartDateTime" "Start Date Time". */
function labelOf(name: string): string {
  if (name === "ZAVAZ__Company__c") return "Account";
  return name
    .replace(/^ZAVAZ__|\d*__c$|(?<=.)Id$/g, "")
    .replaceAll("_", " ")
    .replace(/([a-z])([A-Z])/g, "$1 $2");
}
