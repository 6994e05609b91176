import { listOf } from "../impl/page-data.ts";
import type { SearchFieldRow } from "./definition-format.ts";

export interface Choice {
  /** As records keep it. */
  value: string;
  /** As the technician reads it. */
  label: string;
}

/** What can be chosen in a field. A single choice may have come without a list around it. */
export function choicesOf({ fldDescribe }: SearchFieldRow): Choice[] {
  return listOf(fldDescribe?.["picklistValues"] as Choice | Choice[] | undefined);
}
