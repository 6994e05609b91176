import { KLOR, packageName } from "#lib/utils";
import { Operation, type Waiting } from "#modules/com.tarvonel.client.mvc/src/api";
import type { LookupAnswer, LookupColumn, LookupField, LookupQuestion } from "../lookup.ts";
import { shownFilters } from "./filters.ts";
import { lookUp } from "./look-up.ts";
import type { NamedSearch, SearchField } from "./named-search.ts";

type Request = "DPXDELIVERY.GET_LOOKUPCONFIG";

interface LookupModel {
  getReferenceMetaModel?(): LookupField;
}

/** Finds the records that a field may refer to, on the device and on the server, and says how to show them. */
export class GetLookupConfig extends Operation<Request> {
  /** Other modules name the lookup field by the responder's `parent`. */
  override performAsync(question: LookupQuestion, waiting?: Waiting<LookupAnswer> & { parent?: LookupModel }): void {
    const field = question.field ?? waiting?.parent?.getReferenceMetaModel?.();
    super.performAsync({ ...question, field }, waiting);
  }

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
