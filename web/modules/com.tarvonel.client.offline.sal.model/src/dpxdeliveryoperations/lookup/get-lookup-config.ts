import { KLOR, packageName } from "#lib/utils";
import { Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import type { LookupAnswer, LookupColumn, LookupQuestion } from "../lookup.ts";
import { shownFilters } from "./filters.ts";
import { lookUp } from "./look-up.ts";
import type { NamedSearch, SearchField } from "./named-search.ts";

/** Finds the records that a field may refer to, on the device and on the server, and says how to show them. */
export class GetLookupConfig extends Operation<"DPXDELIVERY.GET_LOOKUPCONFIG"> {
  protected override async perform(question: LookupQuestion): Promise<LookupAnswer> {
    const found = await lookUp(question);
    return {
      namesearchinfo: describeSearch(found?.search),
      data: found?.records ?? [],
      isFull: found?.isFull,
      hasFailedOnline: found?.hasFailedOnline,
      mistake: found?.mistake,
      advFilters: found ? shownFilters(found.search.filters) : [],
    };
  }
}

/** Describes the columns in which the results are shown. */
export function describeSearch(search?: NamedSearch): LookupAnswer["namesearchinfo"] {
  const namedSearchHdr = search ? { [packageName("Default_Lookup_Column__c")]: search.defaultColumn } : {};
  const fields = search?.shown.map(columnOf) ?? [];
  return { namedSearch: [{ namedSearchHdr, namedSearchDetails: [{ fields }] }] };
}

function columnOf({ field, field_type, field_relationship_name, sequence }: SearchField): LookupColumn {
  return {
    [packageName("Field_Name__c")]: field.name,
    [packageName("Sequence__c")]: sequence,
    [packageName("Search_Object_Field_Type__c")]: "Result",
    nameField: null,
    dataType: field_type,
    relationshipName: field_relationship_name,
  };
}

KLOR.Package("com.tarvonel.client.offline.sal.model.dpxdelivery.operations").Class("GetLookupConfig", GetLookupConfig);
