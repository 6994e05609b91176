import type { DPXSearchDetailMetaModel } from "#modules/com.tarvonel.client.dpxsearchdelivery/src/engine";
import { idOf, objectOf } from "#modules/com.tarvonel.client.dpxsearchdelivery/src/screens/merge-results";
import { readable } from "#modules/com.tarvonel.client.dpxsearchdelivery/src/screens/values";
import type {
  SearchResult,
  SearchResultSet,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxsearchdeliveryoperations";

/** A record in a phone's list: its first two fields, or else the first that isn't empty, and the heading above it. */
export interface FoundRow {
  Id?: string;
  name: string;
  description: string;
  object_name: string;
  /** The heading, and its position in the list. */
  searchName: string;
  index: number;
  [field: string]: unknown;
}

/** The rows for one of the searched objects. */
export function foundRows(objects: DPXSearchDetailMetaModel[], found: SearchResultSet): FoundRow[] {
  const index = objects.findIndex(({ detailObjectId }) => detailObjectId === objectOf(found));
  const object = objects[index];
  if (!object) return [];
  const searchName = headingOf(objects, index);
  return found.MapStringMap.map((record) => {
    const texts = object.fields.map((field) => readable(field, valueIn(record, field.getFullFieldName())));
    const [first = "", description = ""] = texts;
    const name = first || description ? first : (texts.find(Boolean) ?? "");
    return { Id: idOf(record), name, description, object_name: object.targetObjectName, searchName, index };
  });
}

/** If several objects have the same name, their headings are numbered. */
function headingOf(objects: DPXSearchDetailMetaModel[], index: number): string {
  const label = objects[index]!.targetObjectLabel;
  const before = objects.slice(0, index).filter(({ targetObjectLabel }) => targetObjectLabel === label).length;
  return before > 0 ? `${label} (${before})` : label;
}

function valueIn({ valueMap }: SearchResult, field: string): string {
  return String(valueMap.find(({ key }) => key === field)?.value ?? "");
}
