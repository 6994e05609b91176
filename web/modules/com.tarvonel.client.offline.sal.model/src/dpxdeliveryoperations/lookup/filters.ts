import type { Row } from "../../tables.ts";
import { logger } from "../logger.ts";
import type { LookupField, LookupFilter, LookupQuestion, ValueSource } from "../lookup.ts";
import type { Criteria } from "./criteria/criteria.ts";
import type { Placeholders } from "./criteria/placeholders.ts";
import { readCriteria } from "./criteria/read.ts";

const VALUE_OF_PAGE = /\bKLOR\.(CURRENTRECORD|CURRENTRECORDHEADER)\.(\w+)/g;

type FilterRow = Row<"SFNamedSearchCriteria">;

/** Limits what a lookup may find, whatever the keyword. */
export interface Filters {
  /** The technician can't switch it off. */
  preFilter?: AppliedFilter;
  switchedOn: AppliedFilter[];
  placeholders: Placeholders;
}

/** Without criteria, the filter lets every record through. */
export interface AppliedFilter extends LookupFilter {
  criteria?: Criteria;
}

/**
 * Returns the filters that apply to a search. A search without a lookup field is for one particular record, which is
 * shown whatever the filters say.
 */
export function filtersFor({ field, filtersToQuery, userTrunk }: LookupQuestion, filters: FilterRow[]): Filters {
  const placeholders = (name: string) => {
    const [, source, fieldName] = name.split(".");
    return fieldName ? field?.getDataBinding()?.getRelatedBindingValue(fieldName, source as ValueSource) : userTrunk;
  };
  if (!field) return { switchedOn: [], placeholders };
  const preFilter = filters.find(({ rule_type }) => rule_type === "SRCH_OBJECT");
  const switchedOn = filters.filter(({ rule_type, id, default_on }) => {
    return rule_type === "SRCH_CRITERIA" && (filtersToQuery ? filtersToQuery.includes(id) : default_on === "true");
  });
  return {
    preFilter: preFilter && applied(preFilter, field),
    switchedOn: switchedOn.map((filter) => applied(filter, field)),
    placeholders,
  };
}

/** The filters that the technician can see. */
export function shownFilters(filters: FilterRow[]): LookupFilter[] {
  return filters.filter(({ rule_type }) => rule_type === "SRCH_CRITERIA").map(filterOf);
}

/** The name of a filter that the device can't read, and with which it finds nothing. */
export function unreadableIn({ preFilter, switchedOn }: Filters): string | undefined {
  const unreadable = [preFilter, ...switchedOn].find((filter) => filter?.criteria?.kind === "unreadable");
  return unreadable && (unreadable.filterName || unreadable.key);
}

function applied(row: FilterRow, field: LookupField): AppliedFilter {
  return { ...filterOf(row), criteria: criteriaOf(row, field) };
}

function filterOf(row: FilterRow): LookupFilter {
  return {
    key: row.id,
    filterName: row.name,
    filterObject: row.source_object_name ?? "",
    lookupField: row.field_name ?? "",
    allowOverride: row.allow_override,
    defaultOn: row.default_on,
    filterCriteria: row.parent_object_criteria,
    filterCriteriaFields: [],
  };
}

function criteriaOf(row: FilterRow, field: LookupField): Criteria | undefined {
  const { id, name, named_search, rule_type, source_object_name, field_name, parent_object_criteria: text } = row;
  if (!text?.trim()) return undefined;
  try {
    if (rule_type === "SRCH_CRITERIA" && !(source_object_name && field_name))
      throw new Error("It has no object or field");
    for (const [, source, fieldName] of text.matchAll(VALUE_OF_PAGE)) {
      if (field.__lacksRelated?.(fieldName!, source as ValueSource)) throw new Error(`The page has no ${fieldName}`);
    }
    return readCriteria(text);
  } catch (error) {
    const filter = `the filter "${name || id}" of the lookup ${named_search}`;
    logger().error(`The device can't read ${filter}, and finds nothing with it: ${error}`);
    return { kind: "unreadable", text };
  }
}
