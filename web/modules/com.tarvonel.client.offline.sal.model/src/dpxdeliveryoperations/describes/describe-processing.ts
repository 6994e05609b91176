import { listOf } from "../../impl/page-data.ts";
import type { DescribedField, ObjectDescribe, RecordTypeInfo } from "../../utils/meta-data/describes.ts";
import { getRecordTypeNameFromId } from "../../utils/meta-data/object-maps.ts";
import type { Choice, Positions, RecordType, TransactionDescribe, TransactionField } from "./transaction-describe.ts";

/** What the server says about an object's record types. */
export interface LayoutDescribe {
  recordTypeMappings?: RecordTypeMapping | RecordTypeMapping[];
}

interface RecordTypeMapping extends RecordTypeInfo {
  picklistsForRecordType?: AllowedValues | AllowedValues[];
}

interface AllowedValues {
  picklistName: string;
  picklistValues?: Pick<Choice, "value"> | Pick<Choice, "value">[];
}

/** The choices of a check box, which can control other fields as a picklist does. */
const FLAGS: Choice[] = ["false", "true"].map((value) => ({ label: value, value }));

/** Works out when each choice of an object's fields is available. Leaves the given describe unchanged. */
export function processDescribeResult(
  describe: Readonly<ObjectDescribe>,
  { recordTypeMappings }: LayoutDescribe = {},
): TransactionDescribe {
  const fields = describe.fields.map((field) => ({ ...field, picklistValues: choicesOf(field) }) as TransactionField);
  for (const field of fields.filter(({ dependentPicklist }) => dependentPicklist)) {
    const controlling = fields.find(({ name }) => name === field.controllerName);
    if (controlling) noteDependentChoices(controlling.picklistValues, field);
  }
  const values = new Map(fields.map(({ name, picklistValues }) => [name, picklistValues.map(({ value }) => value)]));
  return {
    ...describe,
    labelPlural: describe["labelPlural"] as string,
    fields,
    recordTypeMapping: listOf(recordTypeMappings).map((mapping) => withPositions(mapping, values)),
  };
}

function choicesOf({ type, picklistValues }: DescribedField): Choice[] {
  const choices = type === "boolean" ? FLAGS : listOf(picklistValues as Choice | Choice[]);
  return choices.map((choice) => ({ ...choice }));
}

/** Notes for each value of the controlling field which choices the dependent field then has. */
function noteDependentChoices(controlling: Choice[], { name, picklistValues }: TransactionField): void {
  const masks = picklistValues.map(({ validFor }) => atob(validFor ?? ""));
  for (const [index, value] of controlling.entries()) {
    const allowed = masks.flatMap((mask, position) => (hasBit(mask, index) ? position : []));
    value.dependendPicklist ??= [];
    if (allowed.length > 0) value.dependendPicklist.push({ fieldAPIName: name, value: allowed.join(";") });
  }
}

/** Bit 0 is the highest bit of the first byte. */
function hasBit(bytes: string, index: number): boolean {
  return (bytes.charCodeAt(index >> 3) & (0x80 >> (index & 7))) !== 0;
}

/** `values` holds each field's choices, by field name. */
function withPositions(mapping: RecordTypeMapping, values: Map<string, string[]>): RecordType {
  const positionsOf = ({ picklistName, picklistValues }: AllowedValues): Positions =>
    listOf(picklistValues)
      // the server sends the choice "true" as a boolean
      .map(({ value }) => values.get(picklistName)?.indexOf(String(value)) ?? -1)
      .filter((position) => position >= 0) // the value may have been removed from the field
      .join(";");
  return {
    ...mapping,
    fixedName: getRecordTypeNameFromId(mapping.recordTypeId),
    picklistsForRecordType: listOf(mapping.picklistsForRecordType).map((allowed) => ({
      picklistName: allowed.picklistName,
      picklistValues: [{ value: positionsOf(allowed) }],
    })),
  };
}
