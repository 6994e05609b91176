import { KLOR } from "#lib/utils";
import { relay } from "#modules/com.tarvonel.client.mvc/src/api";

/** What the next data sync does with a record in conflict: empty for nothing yet. */
export type Resolution = "CLIENT_OVERRIDE" | "SERVER_OVERRIDE" | "CLIENT_DELETE" | "";

declare module "#modules/com.tarvonel.client.mvc/src/api" {
  interface Requests {
    "TOOLSPAGES.UPDATE_CONFLICT": {
      ask: { action: Resolution | null; record: { Id: string; local_id: unknown; error_type?: string | null } };
      /** False when it could not be written down, null when a sync was faster: there is something else to decide now, or nothing. */
      answer: boolean | null;
    };
    "TOOLSPAGES.GET_OUTPUT_DOCS_COUNT": { ask: object; answer: number };
    /** Null when nobody can tell. */
    "TOOLSPAGES.COUNT_UNSENT_RECORDS": { ask: object; answer: number | null };
    "TOOLSPAGES.ALLOW_API_ACCESS": { ask: object; answer: unknown };
  }
}

const commands = KLOR.Package("com.tarvonel.client.toolspages.commands");
commands.Class("UpdateConflict", relay("TOOLSPAGES.UPDATE_CONFLICT"));
commands.Class("GetOutputDocsCount", relay("TOOLSPAGES.GET_OUTPUT_DOCS_COUNT"));
commands.Class("CountUnsentRecords", relay("TOOLSPAGES.COUNT_UNSENT_RECORDS"));
commands.Class("AllowApiAccess", relay("TOOLSPAGES.ALLOW_API_ACCESS"));
