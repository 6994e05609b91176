import { KLOR } from "#lib/utils";
import { relay } from "#modules/com.tarvonel.client.mvc/src/api";

/** What the next data sync does with a record in conflict; empty while that is undecided. */
export type Resolution = "CLIENT_OVERRIDE" | "SERVER_OVERRIDE" | "CLIENT_DELETE" | "";

declare module "#modules/com.tarvonel.client.mvc/src/api" {
  interface Requests {
    "TOOLSPAGES.UPDATE_CONFLICT": {
      ask: { action: Resolution | null; record: { Id: string; local_id: unknown; error_type?: string | null } };
      /** False if it could not be stored, null if a sync was faster: then there is something else to decide, or nothing. */
      answer: boolean | null;
    };
    "TOOLSPAGES.GET_OUTPUT_DOCS_COUNT": { ask: object; answer: number };
    /** Null if they can't be counted. */
    "TOOLSPAGES.COUNT_UNSENT_RECORDS": { ask: object; answer: number | null };
    "TOOLSPAGES.GET_OBJECTS_UNSENT_IN_EXPLORER": { ask: object; answer: string[] };
    "TOOLSPAGES.ALLOW_API_ACCESS": { ask: object; answer: unknown };
  }
}

const commands = KLOR.Package("com.tarvonel.client.toolspages.commands");
commands.Class("UpdateConflict", relay("TOOLSPAGES.UPDATE_CONFLICT"));
commands.Class("GetOutputDocsCount", relay("TOOLSPAGES.GET_OUTPUT_DOCS_COUNT"));
commands.Class("CountUnsentRecords", relay("TOOLSPAGES.COUNT_UNSENT_RECORDS"));
commands.Class("GetObjectsUnsentInExplorer", relay("TOOLSPAGES.GET_OBJECTS_UNSENT_IN_EXPLORER"));
commands.Class("AllowApiAccess", relay("TOOLSPAGES.ALLOW_API_ACCESS"));
