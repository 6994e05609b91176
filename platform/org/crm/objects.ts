import { createObject, type Entry } from "#org/crm/object-file";
import { readData } from "#org/data-files";

/** A field as the org describes it to clients. */
export interface Field {
  name: string;
  label: string;
  type: string;
  length: number;
  precision: number;
  scale: number;
  nillable: boolean;
  unique: boolean;
  createable: boolean;
  updateable: boolean;
  autoNumber: boolean;
  calculated: boolean;
  defaultedOnCreate: boolean;
  nameField: boolean;
  referenceTo: string[];
  relationshipName: string | null;
  restrictedPicklist: boolean;
  /** Whether a condition of a query may use the field. */
  filterable: boolean;
  sortable: boolean;
  dependentPicklist: boolean;
  controllerName: string | null;
  picklistValues: { value: string; label: string; active: boolean; validFor?: string }[];
}

export interface CrmObject {
  name: string;
  keyPrefix: string;
  label: string;
  labelPlural: string;
  fields: Field[];
  /** Finds a field by its name in any letter case. */
  field(name: string): Field | undefined;
  nameField: string;
  /** The pattern of the names that the org gives to records: "WO-00000". */
  numbered?: string;
  /** Fields that a record must have, though pages don't ask for them. */
  needs: string[];
  /** Fields that devices learn of only when the configuration changes. */
  coming: string[];
  recordTypes: RecordType[];
  /** The id of the type that records get if they name none. */
  standardType?: string | undefined;
  /** Whether devices never learn of the object. */
  isInternal: boolean;
}

export interface RecordType {
  id: string;
  name: string;
  /** Its name in descriptions of the object. */
  label: string;
  /** Whether only the office can choose it. */
  isForOffice: boolean;
  /** The choices that it offers, by field. A missing field offers all of them. */
  choices: Record<string, string[]>;
}

export const objects: ReadonlyMap<string, CrmObject> = new Map(
  Object.entries(readData<Record<string, Entry>>("objects")).map(([name, entry]) => [name, createObject(name, entry)]),
);

/** Finds an object whatever the letter case of its name. */
export function findObject(name: string): CrmObject | undefined {
  return objects.get(name) ?? byLowerCase.get(name.toLowerCase());
}
const byLowerCase = new Map([...objects].map(([name, object]) => [name.toLowerCase(), object]));

/** The object that an id belongs to. */
export function objectOf(id: string): CrmObject | undefined {
  return byPrefix.get(id.slice(0, 3));
}
const byPrefix = new Map([...objects.values()].map((object) => [object.keyPrefix, object]));
