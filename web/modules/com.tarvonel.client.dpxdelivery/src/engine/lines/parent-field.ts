import type {
  LineSectionDescription,
  PageLayoutDocument,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import { fieldNamed } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";
import { type Describes, objectNameIn } from "../layout-fields.ts";

export interface ParentField {
  name: string;
  isMissing: boolean;
}

/**
 * The field of a section's lines that refers to the page's record, if the process names one. If it is missing, because the name is
 * wrong or the technician may not see the field, nobody can tell which lines belong to the record, and none are read.
 */
export function parentFieldOf(
  { dtlLayoutId, DetailLayout }: LineSectionDescription,
  { response }: PageLayoutDocument,
  objects: Describes,
): ParentField | undefined {
  const entry = response.stringMap.find(({ key }) => key === dtlLayoutId);
  if (!entry) return undefined;
  const found = fieldNamed(objects[objectNameIn(DetailLayout)]?.fields ?? [], entry.value);
  return { name: found?.name ?? entry.value, isMissing: !found };
}
