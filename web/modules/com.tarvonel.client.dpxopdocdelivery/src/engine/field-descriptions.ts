/** Describes fields, so that templates can show their labels: `$M.WO.Company__c.Name.label`. */
import type { ObjectDescribe } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";

/** The description of a field. A reference's description also contains all fields of the object that it refers to, by name. */
export interface FieldDescription {
  dataType?: string;
  accessible?: boolean;
  referenceTo?: string | string[] | null;
  picklistValues?: { label?: string | null; value: string }[] | null;
  [member: string]: unknown;
}

export type FieldDescriptions = Record<string, FieldDescription>;

/** How many references an expression can follow, as in `$M.LINE.Order__c.Company__c.Owner__c.Name`. */
const STEPS = 3;

/** The descriptions of each object's fields, by the object's name. */
export function describeFields(
  describes: ReadonlyMap<string, Partial<ObjectDescribe>>,
): Map<string, FieldDescriptions> {
  const objects = new Map([...describes].map(([name, { fields = [] }]) => [name, byName(fields)]));
  let described = objects;
  for (let step = 0; step < STEPS; step++) {
    const nearer = described;
    described = new Map([...objects].map(([name, fields]) => [name, withReferences(fields, nearer)]));
  }
  return described;
}

export function isReference({ dataType, type }: FieldDescription): boolean {
  return (dataType ?? type) === "reference";
}

function byName(fields: readonly FieldDescription[]): FieldDescriptions {
  return Object.fromEntries(fields.map((field) => [String(field["name"]), field]));
}

function withReferences(fields: FieldDescriptions, objects: ReadonlyMap<string, FieldDescriptions>): FieldDescriptions {
  const extended = Object.entries(fields).map(([name, field]) => {
    const referred = isReference(field) ? [field.referenceTo].flat() : []; // an event may refer to an order or to an account
    return [name, Object.assign({ ...field }, ...referred.map((object) => objects.get(object ?? "")))] as const;
  });
  return Object.fromEntries(extended);
}
