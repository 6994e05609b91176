import { execQuery } from "../utils/query.ts";
import { selectFrom } from "../utils/statements.ts";
import { logger } from "./logger.ts";

/** The process that creates a document. */
export interface DocumentProcess {
  /** The server's id of the process. */
  id: string;
  name: string;
  /** The document's template. */
  templateId: string | null;
}

/** Finds a process by its unique id. */
export async function findDocumentProcess(uniqueId: string): Promise<DocumentProcess | undefined> {
  const [row] = await execQuery<{ process_id: string; process_name: string; doc_template_id: string | null }>({
    query: selectFrom("SFProcess", { process_unique_id: uniqueId }),
    onError: ({ data }) => logger().error(` __getDocTemplateId Failed. Error : ${data?.data}`),
  });
  return row && { id: row.process_id, name: row.process_name, templateId: row.doc_template_id };
}
