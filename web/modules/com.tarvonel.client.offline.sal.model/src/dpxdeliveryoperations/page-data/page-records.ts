import type { ProcessWithMappings } from "../../utils/meta-data/processes.ts";
import type { OfflineRecord } from "../../utils/records/record.ts";
import type { ProcessComponent } from "../process-components.ts";
import type { PageDataQuestion } from "../requests.ts";

/** What a page asks for, and how its process is configured. */
export interface PageRequest {
  question: PageDataQuestion;
  /** Includes the header's object. */
  process: ProcessWithMappings;
  components: ProcessComponent[];
}

/** The records that the page shows. */
export interface PageRecords {
  header: OfflineRecord;
  sections: LineSection[];
  /** The record that the header was created from. */
  source?: OfflineRecord;
}

export interface LineSection {
  component: ProcessComponent;
  lines: OfflineRecord[];
  /** The records that the lines were created from. */
  sources?: OfflineRecord[];
}

export function sectionsOf({ components }: PageRequest): ProcessComponent[] {
  return components.filter(({ component_type }) => component_type === "TARGETCHILD");
}
