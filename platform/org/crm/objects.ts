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
  /** Whether a query may look for something in the field. */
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
  /** A field by its name in any letter case. */
  field(name: string): Field | undefined;
  nameField: string;
  /** How the org names records itself: "WO-00000". */
  numbered?: string;
  /** Fields without which the org takes no record. */
  needs: string[];
  /** Fields that devices get to know when the configuration changes. */
  coming: string[];
  recordTypes: RecordType[];
  /** Whether devices don't get to know the object. */
  isInternal: boolean;
}

export interface RecordType {
  id: string;
  name: string;
  /** What describes call it. */
  label: string;
  /** What can be chosen in it, by field; everything where a field is missing. */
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
