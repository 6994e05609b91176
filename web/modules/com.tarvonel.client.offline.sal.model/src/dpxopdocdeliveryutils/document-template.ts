/*
 * Looks up the template that a process points to, and supplies either its markup or the details of
 * its aliases. Both paths start at the process's unique id and go on with the template id found
 * there. Trouble with finding or reading the files is logged and ends in `false`, whereas nothing
 * here catches a failure while reading the details, so callers must expect a rejection.
 */
import { DatetimeUtil } from "#lib/datetimeutils";
import { packageName } from "#lib/utils";
import type { DocumentMetadata, DocumentTemplate } from "../dpxopdocdeliveryoperations/requests.ts";
import { Facade } from "../nativeservice.ts";
import type { Row } from "../tables.ts";
import { execQuery } from "../utils/query.ts";
import { selectFrom } from "../utils/statements.ts";
import { findDocumentProcess } from "./document-process.ts";
import { logger } from "./logger.ts";
import { nameOwnPictures } from "./template-pictures.ts";

/**
 * Reads the markup of a process's template, or returns false if there is none. Until the latest version is downloaded,
 * the previous one is used.
 */
export async function readTemplate(processId: string): Promise<DocumentTemplate | false> {
  const process = await findDocumentProcess(processId);
  if (!process?.templateId) return missing(`Unable to retrieve o/p doc template for process.id: ${processId}`);
  const files = await findTemplateFiles(process.templateId);
  if (files.length === 0) {
    return missing(`Unable to retrieve o/p doc template  file path for process.id: ${processId}`);
  }
  // The first file that works ends the loop. Awaiting the picture step inside the `try` matters:
  // if it fails, the next older file gets its turn too.
  for (const file of files) {
    try {
      const { data } = await Facade.createFileRequest().execute({ operation: "READ", file });
      return { Template: await nameOwnPictures(data) };
    } catch (reason) {
      logger().error(` __readTemplate  Failed. Error Info : ${reason}`);
    }
  }
  return missing(`Read template failed for process.id: ${processId}`);
}

function missing(reason: string): false {
  console.error(reason);
  return false;
}

/** Finds the files that are attached to the template, latest first. */
async function findTemplateFiles(templateId: string): Promise<string[]> {
  try {
    const files = await execQuery<Row<"SFAttachments">>({
      query: selectFrom("SFAttachments", { parent_id: templateId }),
    });
    // An unreadable date gives NaN, which would upset the comparison below. As 0 it counts as
    // 1970, so that file is tried last.
    const time = (file: Row<"SFAttachments">) => DatetimeUtil.parseGMTDate(file.last_modified_date).getTime() || 0;
    return files.toSorted((a, b) => time(b) - time(a)).map(({ file_path }) => file_path);
  } catch (reason) {
    logger().error(` __getTemplateLocation Failed. Error : ${reason}`);
    // An empty list makes a failed query end like a template without attachments: `readTemplate`
    // returns `false`.
    return [];
  }
}

/** Reads the aliases that a template uses, with the fields that it shows for each. */
export async function readDocumentMetadata(processId: string): Promise<DocumentMetadata> {
  const details = await readTemplateDetails((await findDocumentProcess(processId))?.templateId);
  return {
    AllObjectInfo: details.map(({ fields, object_name, alias, type }) => ({
      Id: "",
      [packageName("Fields__c")]: fields || null,
      [packageName("Object_Name__c")]: object_name,
      [packageName("Alias__c")]: alias,
      [packageName("Type__c")]: type,
    })),
  };
}

export async function readTemplateDetails(templateId?: string | null): Promise<Row<"SFDocTemplateDetail">[]> {
  // An unknown process and one without a template both arrive here without an id, and get no
  // details rather than an error.
  if (!templateId) return [];
  const query = selectFrom("SFDocTemplateDetail", { doc_template: templateId });
  return execQuery<Row<"SFDocTemplateDetail">>({ query });
}
