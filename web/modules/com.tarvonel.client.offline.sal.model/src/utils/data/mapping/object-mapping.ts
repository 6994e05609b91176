import { isEmpty, KLOR, type Outcome, withFallback } from "#lib/utils";
import { sql } from "#lib/utils/sql";
import { DataRecord, type FieldSet, unwrap, type WrappedValue, wrap } from "#modules/com.tarvonel.client.data/src/impl";
import type { Row } from "../../../tables.ts";
import { shareDescribe } from "../../meta-data/describes.ts";
import { getNameField } from "../../meta-data/object-maps.ts";
import { logger, readOrRetry } from "../../query.ts";
import { FieldSet as OfflineFieldSet } from "../../records/field-set.ts";
import { selectFrom } from "../../statements.ts";
import { wholeId } from "../../whole-id.ts";
import { getRecord } from "../reading/read-record.ts";
import { storedPart } from "../writing/column-values.ts";
import { copiedTo } from "./date-words.ts";
import { mappedField, mappedMoment, mappedReference } from "./mapping-words.ts";
import { misfit, roundedFor } from "./typed-values.ts";

type Mapping = Row<"SFObjectMappingComponent">;
type Values = Record<string, unknown>;

/** A record of a transaction page. */
export interface MappingTarget {
  sobjectinfo: DataRecord;
  /** The values that its fields are copied from, if each record has a source of its own. */
  sourceData?: Values;
}

export interface MappingRequest {
  /** Records of one table. They are changed in place. */
  targetData: MappingTarget | MappingTarget[];
  /** The values that fields are copied from. */
  sourceData?: Values | null;
  /** The header of new lines. */
  headSourceData?: Values | null;
  /** Fixed values. They come first, so that a copied field may be one of them. */
  valueMappingId?: string | null;
  objectMappingId?: string | null;
}

const WRAPPED_TYPES = ["boolean", "picklist", "date", "datetime"];

/**
 * Fills records as their mappings are configured, and adds the names of the records that they refer to. A failure is
 * only logged.
 */
export function executeObjectMapping(request: MappingRequest): Outcome<void> {
  return withFallback(mapAll(request), (reason) =>
    mappingLogger().error(`ERROR: executeObjectMapping failed: ${reason}`),
  );
}

/** The value of a field whose name may be written in another letter case. */
export function getFieldValue(values: Values | null, fieldName: string | null): unknown {
  if (!values || !fieldName) return undefined;
  if (fieldName in values) return values[fieldName];
  const name = Object.keys(values).find((each) => each.toLowerCase() === fieldName.toLowerCase());
  return name && values[name];
}

async function mapAll(request: MappingRequest): Promise<void> {
  const targets = [request.targetData].flat();
  const mappings = await readMappings([request.valueMappingId, request.objectMappingId]);
  if (mappings.length === 0 || !targets[0]) return;
  const fields = await OfflineFieldSet.getFieldSet(targets[0].sobjectinfo.getTableName() ?? "");
  const mapper = new Mapper(fields, request.headSourceData ?? {});
  await Promise.all(
    targets.flatMap(({ sobjectinfo, sourceData = request.sourceData ?? {} }) =>
      mappings.map((mapping) => mapper.apply(mapping, sobjectinfo, sourceData)),
    ),
  );
}

/** The rows of the mappings, in the order of the given ids. */
async function readMappings(mappingIds: (string | null | undefined)[]): Promise<Mapping[]> {
  const ids = mappingIds.filter((id) => id) as string[];
  if (ids.length === 0) return [];
  const query = selectFrom("SFObjectMappingComponent", { object_mapping_id: ids });
  const rows = await withFallback(readOrRetry<Mapping>({ query: sql`${query} ORDER BY rowid` }), (reason) => {
    logger().error(`Unable to find Object Mapping: ${reason}; ${query}`);
    return [];
  });
  return ids.flatMap((id) =>
    rows.filter(({ object_mapping_id, target_field_name }) => object_mapping_id === id && target_field_name),
  );
}

/** Fills records of one table. A record that many of them refer to is read once. */
class Mapper {
  readonly #referenced = new Map<string, PromiseLike<DataRecord | undefined>>();

  constructor(
    private readonly fields: FieldSet,
    private readonly header: Values,
  ) {}

  async apply(mapping: Mapping, target: DataRecord, source: Values): Promise<void> {
    const field = this.fields.getConfiguredField(mapping.target_field_name);
    const [name, type] = [field?.name ?? mapping.target_field_name, field?.type ?? "string"];
    if (name.toLowerCase() === "id") {
      return mappingLogger().error("Field Mapping: Cannot mapping into id field. Please remove the mapping!");
    }
    const found = mapping.mapping_value
      ? this.#fixedValue(name, type, mapping.mapping_value, target)
      : this.#copiedValue(name, type, mapping, source);
    const value = roundedFor(field, found);
    const mistake = misfit(type, storedPart(value), name, unwrap(value));
    // no page could be saved with this value, and the technician may not even see the field
    if (mistake) return mappingLogger().error(`Field Mapping: ${mistake}`);
    if (value !== undefined) target[name] = value;
    mappingLogger().info(`ObjectMap: SET ${name} TO ${KLOR.toJSON(target[name])}`);

    const plain = target[name];
    if (type !== "reference" || typeof plain !== "string") return;
    const reference =
      name === "RecordTypeId"
        ? await recordTypeOf(target, plain)
        : plain && (await this.#reference(name, plain, mapping, source));
    // a later row of the mapping may have changed the field meanwhile
    if (reference && target[name] === plain) target[name] = reference;
  }

  #fixedValue(name: string, type: string, text: string, target: DataRecord): unknown {
    const copied = mappedField(text);
    if (copied) return ownCopy(name, type, withShownPart((copied.isOfHeader ? this.header : target)[copied.field]));
    const reference = mappedReference(text);
    if (reference && !["boolean", "date", "datetime"].includes(type)) {
      return type === "reference" ? wrapPair(name, reference.key, reference.value) : reference.value;
    }

    const value = type === "boolean" ? copiedTo(type, text) : (mappedMoment(text, type) ?? text);
    return WRAPPED_TYPES.includes(type) ? wrap(name, value) : value;
  }

  #copiedValue(name: string, type: string, mapping: Mapping, source: Values): unknown {
    if (!mapping.source_field_name) return undefined;
    const candidates = [mapping.source_field_name, mapping.preference_2, mapping.preference_3].filter((field) => field);
    const values = candidates.map((field) => getFieldValue(source, field));
    const found = values.find((each) => !isEmpty(unwrap(each)));
    if (found === undefined && candidates.some((field) => isHidden(source, field))) return undefined;
    const value = found ?? values.at(-1) ?? "";
    if (typeof value === "object") return ownCopy(name, type, value);
    const copied = copiedTo(type, value);
    return WRAPPED_TYPES.includes(type) ? wrap(name, copied) : copied;
  }

  /** A plain id together with its record's name, or nothing if the record can't be read. */
  async #reference(name: string, id: string, mapping: Mapping, source: Values): Promise<WrappedValue | undefined> {
    if (mapping.source_field_name?.toLowerCase() === "id") {
      const table = (source["attributes"] as DataRecord["attributes"] | undefined)?.type ?? "";
      return wrapPair(name, id, unwrap(getFieldValue(source, getNameField(table))));
    }
    const reading = this.#referenced.get(id) ?? withFallback(getRecord({ Id: id }), () => undefined);
    this.#referenced.set(id, reading);
    const record = await reading;
    return record && wrapPair(name, wholeId(id), record.getNameValue());
  }
}

/** Whether the technician may not see the field. Its value is then unknown, not empty. */
function isHidden(record: Values, field: string): boolean {
  return record instanceof DataRecord && !record.getConfiguredField(field);
}

/** The record type that a mapping names. The configuration's names of record types are never translated. */
async function recordTypeOf(target: DataRecord, type: string): Promise<WrappedValue | undefined> {
  try {
    const { recordTypeInfos } = await shareDescribe(target.getTableName() ?? "");
    const known = recordTypeInfos.find(
      ({ fixedName, recordTypeId }) => fixedName === type || recordTypeId === wholeId(type),
    );
    return wrapPair("RecordTypeId", known?.recordTypeId ?? "", known?.name ?? type);
  } catch (reason) {
    mappingLogger().error(`ERROR: executeObjectMapping describeObject call failed: ${reason}`);
    return undefined;
  }
}

function withShownPart(value: unknown): unknown {
  const { fieldvalue } = (value ?? {}) as Partial<WrappedValue>;
  if (fieldvalue && !fieldvalue.value) fieldvalue.value = fieldvalue.key;
  return value;
}

/**
 * A copy of a wrapped value, named after the field that gets it, so that a change in one record doesn't reach the
 * other.
 */
function ownCopy(fieldapiname: string, type: string, value: unknown): unknown {
  const { fieldvalue } = (value ?? {}) as Partial<WrappedValue>;
  if (!fieldvalue) return copiedTo(type, value);
  const [key, shown] = [fieldvalue.key, fieldvalue.value].map((part) => copiedTo(type, part));
  return { fieldvalue: { ...fieldvalue, key, value: shown }, fieldapiname };
}

function wrapPair(fieldapiname: string, key: unknown, value: unknown): WrappedValue {
  return { fieldvalue: { key, value }, fieldapiname };
}

function mappingLogger() {
  return KLOR.getLoggingService().getLogger("zavaz-mapping-service");
}
