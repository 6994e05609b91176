import type { ProcessWithMappings } from "../../utils/meta-data/processes.ts";
import type { OfflineRecord } from "../../utils/records/record.ts";
import type { ProcessComponent } from "../process-components.ts";
import type { PageDataQuestion } from "../requests.ts";

/** What a page was opened for, and what its process says of it. */
export interface PageRequest {
  question: PageDataQuestion;
  /** With the object of the header. */
  process: ProcessWithMappings;
  components: ProcessComponent[];
}

/** What the page shows. */
export interface PageRecords {
  header: OfflineRecord;
  sections: LineSection[];
  /** What the header was made from. */
  source?: OfflineRecord;
}

export interface LineSection {
  component: ProcessComponent;
  lines: OfflineRecord[];
  /** What they were made from. */
  sources?: OfflineRecord[];
}

export function sectionsOf({ components }: PageRequest): ProcessComponent[] {
  return components.filter(({ component_type }) => component_type === "TARGETCHILD");
}
