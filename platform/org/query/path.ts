import { type Crm, fieldOf } from "#org/crm/crm";
import type { CrmObject, Field } from "#org/crm/objects";
import type { CrmRecord } from "#org/crm/records";
import { emptyValue, type Value } from "#org/crm/values";
import { Refusal } from "#org/refusal";

/** A field of the queried record, or of one that it refers to: "ZAVAZ__Company__r.Name". */
export class Path {
  readonly field: Field;
  /** The references on the way to the field. */
  readonly references: Field[] = [];

  constructor(
    private readonly crm: Crm,
    object: CrmObject,
    path: string,
  ) {
    const names = path.split(".");
    const fieldName = names.pop()!;
    let owner = object;
    for (const name of names) {
      const reference = referenceCalled(owner, name);
      this.references.push(reference);
      owner = crm.object(reference.referenceTo.at(-1)!);
    }
    this.field = fieldOf(owner, fieldName);
  }

  /** Whether the field belongs to the queried record itself. */
  get isOwn(): boolean {
    return this.references.length === 0;
  }

  read(record: CrmRecord): Value {
    let owner: CrmRecord | undefined = record;
    for (const { name } of this.references) owner = owner && this.crm.find(owner[name]);
    return owner?.[this.field.name] ?? (owner ? emptyValue(this.field) : null);
  }
}

function referenceCalled(object: CrmObject, relationship: string): Field {
  const lowerCase = relationship.toLowerCase();
  const field = object.fields.find((each) => each.relationshipName?.toLowerCase() === lowerCase);
  if (!field) throw new Refusal(400, `${object.label} has no relationship ${relationship}`);
  return field;
}
