/*
 * Builds the description of an object that the rest of the org works with. The fields come from
 * the clients' own table of the object, or from a usual set if they have none, and the org's entry
 * adds to them or replaces them. All of them are first brought into the short notation of the data
 * files, so that `createField` can read them alike and look up the list on which another depends.
 */
import { type Table, tables } from "#modules/com.tarvonel.client.offline.sal.model/src/tables";
import { createField, type FieldEntry } from "#org/crm/field-file";
import { fullId } from "#org/crm/ids";
import type { CrmObject, RecordType } from "#org/crm/objects";

/** An object in demonstration/objects.yaml. */
export interface Entry {
  prefix: string;
  label: string;
  plural?: string;
  /**
   * The field that holds a record's name; "Name" if missing.
   */
  namedBy?: string;
  /**
   * With a pattern, the name field becomes an automatic number that requests can't write.
   */
  numbered?: string;
  internal?: true;
  /**
   * Unlike `required`, these stay nillable in the description, but saving without them is refused
   * all the same.
   */
  needs?: string[];
  required?: string[];
  computed?: string[];
  coming?: string[];
  fields?: Record<string, FieldEntry>;
  /**
   * By id. Besides the keys of `RecordTypeEntry`, each key is a field, with the choices that the
   * type offers for it.
   */
  recordTypes?: Record<string, RecordTypeEntry & Record<string, string[]>>;
}

interface RecordTypeEntry {
  name: string;
  label?: string;
  use?: "standard" | "office";
}

/**
 * Stands last among the types of every object and limits no choices.
 */
const MASTER: RecordType = { id: fullId("012#0"), name: "Master", label: "Master", isForOffice: false, choices: {} };

/** The fields of an object that clients don't know by themselves. */
const USUAL_FIELDS = {
  Name: "string",
  OwnerId: "reference User",
  IsDeleted: "boolean",
  CreatedDate: "datetime",
  CreatedById: "reference User",
  LastModifiedDate: "datetime",
  LastModifiedById: "reference User",
  SystemModstamp: "datetime",
};

/** Joins the fields that every client knows with the org's description of the object. */
export function createObject(name: string, entry: Entry): CrmObject {
  const { prefix, label, plural = `${label}s`, namedBy: nameField = "Name", numbered } = entry;
  const types = Object.entries(entry.recordTypes ?? {});
  const recordTypes = types.map(([id, { name, label = name, use, ...choices }]) => ({
    id,
    name,
    label,
    isForOffice: use === "office",
    choices: choices as Record<string, string[]>,
  }));
  // Later entries win, so the org can give a known field another type or list. The field keeps its
  // first place in the order.
  const entries: Record<string, FieldEntry> = {
    Id: "id",
    ...(recordTypes.length > 0 && { RecordTypeId: "reference RecordType" }),
    ...(knownFields(name) ?? USUAL_FIELDS),
    ...entry.fields,
  };
  // Has to follow the merge, since it replaces the owner's type wherever that came from. Objects
  // without an owner don't gain one.
  if (canBelongToGroups(name) && entries["OwnerId"]) entries["OwnerId"] = "reference Group User";
  const fields = Object.keys(entries).map((field) =>
    createField(field, entries, {
      isName: field === nameField,
      isNumber: field === nameField && numbered !== undefined,
      isRequired: entry.required?.includes(field) ?? false,
      isComputed: entry.computed?.includes(field) ?? false,
    }),
  );
  const byName = new Map(fields.map((field) => [field.name, field]));
  const byLowerCase = new Map(fields.map((field) => [field.name.toLowerCase(), field]));
  return {
    name,
    keyPrefix: prefix,
    label,
    labelPlural: plural,
    fields,
    // The exact name is tried first, and the lower-case index only if that fails.
    field: (name) => byName.get(name) ?? byLowerCase.get(name.toLowerCase()),
    nameField,
    numbered,
    needs: entry.needs ?? [],
    coming: entry.coming ?? [],
    recordTypes: [...recordTypes, MASTER],
    standardType: types.find(([, { use }]) => use === "standard")?.[0],
    isInternal: entry.internal ?? false,
  };
}

function canBelongToGroups(object: string): boolean {
  return object.endsWith("__c") || ["Case", "Task"].includes(object);
}

/**
 * Writes columns as the data files would: a reference to Group and User becomes "reference Group
 * User". Undefined, and not an empty object, lets the caller fall back to the usual fields.
 */
function knownFields(object: string): Record<string, string> | undefined {
  const table = (tables as Record<string, Table>)[object];
  if (!table) return undefined;
  return Object.fromEntries(
    Object.entries(table.columns)
      .filter(([name]) => name !== "Id")
      .map(([name, { sftype, referenceTo = [] }]) => [name, [sftype, ...referenceTo].join(" ")]),
  );
}
