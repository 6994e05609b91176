import { BaseObject } from "#lib/api";
import { isEmpty, KLOR, packageField } from "#lib/utils";
import type { FieldTypes } from "#modules/com.tarvonel.client.dpxbizrules/src/impl/rules";
import type {
  FieldMapping,
  PageLayoutDocument,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import { copiedTo } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/mapping/date-words";
import {
  mappedMoment,
  mappedReference,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/mapping/mapping-words";
import {
  misfit,
  withDecimals,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/mapping/typed-values";
import { pairOf } from "../values.ts";
import type { Pair } from "./binding.ts";

/** A record chosen in a lookup. "Field__key" holds the id of a reference, "Field__m" the stored value of a picklist. */
export type ChosenRecord = Record<string, unknown>;

/** A field that is filled from a chosen record. */
export interface MappedField {
  name: string;
  pair: Pair;
  /** As an editor takes it: a pair for a reference, otherwise the plain value. */
  value: unknown;
}

/** The record that is filled from a chosen one, and its editors. */
export interface MappingTarget {
  bindings: Readonly<Record<string, { readonly rank: number; setValue(value: unknown): void } | undefined>>;
  types: FieldTypes[string];
  /** The number of decimals that the server keeps; nothing if the field doesn't hold a number. */
  decimalsOf(name: string): number | undefined;
  /** Called for fields without an editor. */
  store(field: MappedField): void;
}

interface Source {
  /** The value comes from the first of these fields that isn't empty. */
  fields: string[];
  fixed?: string | null;
  referredName?: string;
}

export interface MappingEntry {
  field?: string;
  field2?: string;
  field3?: string;
  value?: string | null;
}

/** The mappings by which a record that was chosen in a lookup fills other fields. */
export class DPXFieldMappingModel extends BaseObject {
  readonly #mappings: Map<string, Map<string, Source>>;

  constructor({ page }: PageLayoutDocument) {
    super();
    this.#mappings = new Map(page.lstObjectMapInfo?.map((mapping) => [mapping.mapId, sourcesIn(mapping)]));
  }

  /** The fields that the mapping reads from the chosen record. The search has to fetch them. */
  getFieldList(mapId?: string | null): string[] {
    return [...this.#sources(mapId).values()].flatMap(({ fields }) => fields);
  }

  /** Calls back for each field to fill. Its value is fixed, or comes from the first of up to three fields that isn't empty. */
  forEachField(mapId: string | null | undefined, callback: (target: string, entry: MappingEntry) => void): void {
    for (const [target, { fields, fixed }] of this.#sources(mapId)) {
      const [field, field2, field3] = fields;
      callback(target, field ? { field, field2, field3 } : { value: fixed });
    }
  }

  /** Starts with the fields that others depend on. Until these have their new values, the others would reject theirs. */
  fill(
    { bindings, types, decimalsOf, store }: MappingTarget,
    mapId: string | null | undefined,
    chosen: ChosenRecord,
  ): void {
    const rankOf = (name: string) => bindings[name]?.rank ?? 0;
    const leadersFirst = [...this.#sources(mapId)].sort(([one], [other]) => rankOf(one) - rankOf(other));
    for (const [name, source] of leadersFirst) {
      const type = types[name];
      const isReference = type === "reference";
      const found = isReference
        ? referenceFrom(chosen, source)
        : pairOf(withDecimals(valueFrom(chosen, source, type), decimalsOf(name)));
      const pair = isStorable(name, found, type) ? found : pairOf("");
      const value = isReference ? pair : pair.value;
      const binding = bindings[name];
      if (binding) binding.setValue(value);
      else store({ name, pair, value });
    }
  }

  #sources(mapId?: string | null): Map<string, Source> {
    return this.#mappings.get(mapId ?? "") ?? new Map();
  }
}

function sourcesIn({ objectMap }: FieldMapping): Map<string, Source> {
  return new Map(
    objectMap.fields.map(({ fieldMapRecord: row, referredName }) => {
      const first = packageField(row, "Source_Field_Name__c");
      const others = [packageField(row, "Preference_2__c"), packageField(row, "Preference_3__c")];
      const fields = first ? [first, ...others].filter((field) => field) : [];
      return [
        packageField(row, "Target_Field_Name__c")!,
        { fields: fields as string[], fixed: first ? null : packageField(row, "Display_Value__c"), referredName },
      ];
    }),
  );
}

/** The id may also come from a field that isn't a reference. */
function referenceFrom(chosen: ChosenRecord, source: Source): Pair {
  const ofTechnician = source.fixed && mappedReference(source.fixed);
  if (ofTechnician) return ofTechnician;
  if (source.referredName) return { key: source.fixed, value: source.referredName };
  // if the first field is empty or hidden from the technician, the id must come from the others, not their name
  const pairs = source.fields.map((field) => (chosen[`${field}__key`] as Pair | undefined) ?? pairOf(chosen[field]));
  const { key, value } = pairs.find((pair) => pair.key) ?? pairOf(source.fixed ?? "");
  return { key, value };
}

function valueFrom(chosen: ChosenRecord, { fields, fixed }: Source, type?: string): unknown {
  if (fixed) return copiedTo(type, mappedReference(fixed)?.value ?? mappedMoment(fixed, type) ?? fixed);
  const values = fields.map((field) => chosen[`${field}__m`] ?? chosen[field]);
  return copiedTo(type, values.find((value) => !isEmpty(value)) ?? "");
}

/**
 * Logs why a value doesn't fit its field. The caller then empties the field: a page with text in a number field can't be saved,
 * and the value from an earlier choice would be wrong.
 */
function isStorable(name: string, { key }: Pair, type?: string): boolean {
  const mistake = misfit(type, key, name);
  if (mistake) KLOR.getLoggingService().getLogger("DPXDELIVERY-PAGE-MODEL").error(`Field Mapping: ${mistake}`);
  return !mistake;
}

KLOR.Package("com.tarvonel.client.dpxdelivery.engine").Class("DPXFieldMappingModel", DPXFieldMappingModel);
