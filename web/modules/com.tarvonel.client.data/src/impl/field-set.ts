import { BaseObject } from "#lib/api";
import { KLOR, type Outcome } from "#lib/utils";
import { Field, type FieldDescribe } from "./field.ts";

/** The fields of one table, shared by all its records. */
export class FieldSet extends BaseObject {
  /** The latest field set of each table. */
  static readonly fieldSets: Record<string, FieldSet> = {};

  // without a prototype, `fields["constructor"]` is undefined unless there is such a field
  readonly fields: Record<string, Field> = Object.create(null);
  readonly fieldsByLabel: Record<string, Field> = Object.create(null);
  /** The field whose value names a record on screen. */
  readonly nameField?: string;
  /** Lists made in advance, since records go through them very often. */
  readonly #all: readonly Field[];
  readonly #byType = new Map<string | undefined, Field[]>();
  readonly #byLowerCase: ReadonlyMap<string, Field>;

  constructor(
    describes: readonly FieldDescribe[],
    readonly tableName: string,
  ) {
    super();
    for (const describe of describes) {
      const field = new Field(describe);
      this.fields[describe.name] = field;
      if (field.label) this.fieldsByLabel[field.label] = field;
      if (describe.nameField) this.nameField = describe.name;
    }
    this.#all = Object.values(this.fields);
    for (const field of this.#all) {
      this.#byType.set(field.type, [...(this.#byType.get(field.type) ?? []), field]);
    }
    this.#byLowerCase = new Map(this.#all.map((field) => [field.name.toLowerCase(), field]));
    FieldSet.registerFieldSet(tableName, this);
  }

  /** Supplied by the data layer: returns the field set of a table, and loads it if it isn't known yet. */
  static getFieldSet(_tableName: string, _success?: (fieldSet: FieldSet) => void): Outcome<FieldSet> | undefined {
    return undefined;
  }

  static registerFieldSet(tableName: string, fieldSet: FieldSet): void {
    FieldSet.fieldSets[tableName] = fieldSet;
  }

  /**
   * Finds a field by its name, by that name without the org's prefix and ending, or by its label. Configurations may write the
   * name in another letter case, as the org itself allows.
   */
  getField(field: Field | string): Field | undefined {
    if (typeof field !== "string") return field;
    return (
      this.fields[field] ??
      this.fields[fullName(field)] ??
      this.fieldsByLabel[field] ??
      this.#byLowerCase.get(field.toLowerCase())
    );
  }

  /**
   * Finds the field that a configuration wants to write. "City__c", or a text that happens to be a label, doesn't find the
   * package's own field here: it means one of the customer's fields, which the technician may not see.
   */
  getConfiguredField(name: string): Field | undefined {
    const known = this.fields[name] ?? this.#byLowerCase.get(name.toLowerCase());
    return known ?? (name.includes("__") ? undefined : this.fields[fullName(name)]);
  }

  getFieldType(field: Field | string): string {
    return this.getField(field)?.type ?? "";
  }

  getNameField(): Field | undefined {
    return this.nameField ? this.fields[this.nameField] : undefined;
  }

  getFieldsByType(type: string): readonly Field[] {
    return this.#byType.get(type) ?? [];
  }

  forEach(callback: (field: Field) => void): void {
    for (const field of this.#all) callback(field);
  }
}

/** "Company" is short for "ZAVAZ__Company__c". */
function fullName(name: string): string {
  const prefixed = name.startsWith(KLOR.OrgNamespace) ? name : `${KLOR.OrgNamespace}__${name}`;
  return prefixed.endsWith("__c") ? prefixed : `${prefixed}__c`;
}

KLOR.Package("com.tarvonel.client.data.impl").Class("FieldSet", FieldSet);
