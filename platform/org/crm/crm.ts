import { computedFields } from "#org/crm/computed";
import { fullId } from "#org/crm/ids";
import { type CrmObject, type Field, findObject, objectOf } from "#org/crm/objects";
import type { CrmRecord, Records } from "#org/crm/records";
import { Rights } from "#org/crm/rights";
import { type Moment, now } from "#org/crm/times";
import { emptyValue, readValue, type Value } from "#org/crm/values";
import { Refusal } from "#org/refusal";

/** The org's records as one person may see and change them. All services work through it. */
export class Crm {
  readonly rights: Rights;
  /** The zone in which this person reads times. */
  readonly zone: string;

  constructor(
    private readonly records: Records,
    readonly user: CrmRecord,
    /** Who made a change: the person on the device that sends it, or the session. */
    readonly author: string = user.Id,
  ) {
    this.rights = new Rights(user);
    this.zone = String(user["TimeZoneSidKey"]);
  }

  /** The org as its own programs see it: they may do everything, in the name of the person who has started them. */
  get forPrograms(): Crm {
    return new Crm(this.records, { ...this.user, Title: null }, this.author);
  }

  /** Finds an object that this person may see. */
  object(name: string): CrmObject {
    const object = findObject(name);
    if (!object || !this.rights.knows(object.name)) {
      throw new Refusal(404, `There is no object ${name}, or you may not see it`, "NOT_FOUND");
    }
    return object;
  }

  /** A record that this person may see; a deleted one only on request. */
  find(id: Value | undefined, { withDeleted = false } = {}): CrmRecord | undefined {
    const record = typeof id === "string" ? this.records.find(id) : undefined;
    return record && (withDeleted || !record["IsDeleted"]) && this.rights.viewOf(objectOf(record.Id)!.name)(record)
      ? record
      : undefined;
  }

  all(object: string, { withDeleted = false } = {}): CrmRecord[] {
    return this.#visible(object, [...this.records.of(object).all()], withDeleted);
  }

  /** The records whose field holds one of these values. */
  whereAny(object: string, field: string, values: Value[], { withDeleted = false } = {}): CrmRecord[] {
    const table = this.records.of(object);
    return this.#visible(
      object,
      values.flatMap((value) => table.where(field, value)),
      withDeleted,
    );
  }

  /** The records that were changed at that time or later. */
  changedSince(object: string, since: Moment): CrmRecord[] {
    return this.#visible(object, this.records.of(object).changedSince(since), false);
  }

  #visible(object: string, records: CrmRecord[], withDeleted: boolean): CrmRecord[] {
    const sees = this.rights.viewOf(object);
    return records.filter((record) => (withDeleted || !record["IsDeleted"]) && sees(record));
  }

  insert(objectName: string, given: Record<string, unknown>): CrmRecord {
    const object = this.object(objectName);
    if (!this.rights.mayMake(object.name)) throw refused(`You may not create ${object.labelPlural}`);
    const table = this.records.of(object.name);
    const number = table.nextNumber();
    const time = now();
    const values = { OwnerId: this.user.Id, ...this.#readFields(object, given, "createable") };
    const record: CrmRecord = {
      ...Object.fromEntries(object.fields.map((field) => [field.name, emptyValue(field)])),
      ...(object.numbered && { [object.nameField]: numberedName(object.numbered, number) }),
      ...values,
      Id: fullId(`${object.keyPrefix}#${number}`),
      CreatedDate: time,
      CreatedById: this.user.Id,
    };
    requireFields(object, record);
    return this.#write(object, record, time);
  }

  update(id: string, given: Record<string, unknown>): CrmRecord {
    const record = this.find(id);
    const object = objectOf(id);
    if (!record || !object) throw refused("The record is deleted, or you may not see it");
    if (!this.rights.mayChange(object.name)) throw refused(`You may not change ${object.labelPlural}`);
    const changes = this.#readFields(object, given, "updateable");
    requireFields(object, changes, Object.keys(changes));
    return this.#write(object, { ...record, ...changes });
  }

  /** Deletes a record, if it is still there. With `isTakenBack`, people may delete what they have just made. */
  remove(id: string, { isTakenBack = false } = {}): void {
    const object = objectOf(id);
    const record = this.find(id);
    if (!record || !object) return;
    if (!isTakenBack && !this.rights.mayDelete(object.name)) throw refused(`You may not delete ${object.labelPlural}`);
    this.#write(object, { ...record, IsDeleted: true });
  }

  #write(object: CrmObject, record: CrmRecord, time = now()): CrmRecord {
    const written = {
      ...record,
      ...(object.standardType && { RecordTypeId: record["RecordTypeId"] || object.standardType }),
      ...computedFields(object.name, record),
      LastModifiedDate: time,
      LastModifiedById: this.user.Id,
      SystemModstamp: time,
      ChangedBy: this.author,
    };
    const before = this.records.find(record.Id);
    const saving = { object: object.name, record: written, before, crm: this };
    const following = this.records.ownCode.map((run) => run(saving));
    const table = this.records.of(object.name);
    table.put(written);
    try {
      for (const follow of following) follow?.();
    } catch (error) {
      table.put(before ?? { ...written, IsDeleted: true }); // either all of it is saved, or nothing
      throw error;
    }
    return written;
  }

  /** Reads the fields that this person may write, and ignores those that only the org writes. */
  #readFields(object: CrmObject, given: Record<string, unknown>, right: "createable" | "updateable") {
    const values: Record<string, Value> = {};
    const { attributes: _, ...fields } = given;
    for (const [name, value] of Object.entries(fields)) {
      const field = fieldOf(object, name);
      if (!field[right]) continue;
      values[field.name] = readValue(field, value);
      if (field.type === "reference") this.#checkReference(field, values[field.name]!);
    }
    return values;
  }

  #checkReference(field: Field, id: Value): void {
    if (id === null || this.find(id, { withDeleted: true })) return;
    throw refused(`${field.label}: there is no record ${id}`);
  }
}

/** The object's field of this name. Refuses the request if there is none. */
export function fieldOf(object: CrmObject, name: string): Field {
  const field = object.field(name);
  if (!field) throw new Refusal(400, `${object.label} has no field ${name}`);
  return field;
}

/** Only the fields that somebody writes are checked, since old records may lack one that became required later. */
function requireFields(
  object: CrmObject,
  values: Record<string, Value | undefined>,
  names = object.fields.map(({ name }) => name),
): void {
  const missing = names.filter((name) => {
    const isRequired = !object.field(name)!.nillable || object.needs.includes(name);
    return isRequired && (values[name] ?? "") === "";
  });
  if (missing.length === 0) return;
  throw refused(`Required field missing: ${missing.map((name) => object.field(name)!.label).join(", ")}`);
}

/** "WO-00000" and 12 become "WO-00012". */
export function numberedName(pattern: string, number: number): string {
  return pattern.replace(/0+$/, (zeros) => String(number).padStart(zeros.length, "0"));
}

function refused(message: string): Refusal {
  return new Refusal(400, message);
}
