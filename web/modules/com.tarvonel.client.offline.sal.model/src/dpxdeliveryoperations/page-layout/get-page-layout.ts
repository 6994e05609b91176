/*
 * Answers a request for a process's layout from the table cache, or builds it from the stored page
 * and the components of the process. The additions all change the one page object that `readPage`
 * has parsed, so the layout is put together only after they have settled. A missing process, page,
 * target component or question query fails the whole build. A failure in the other additions still
 * gives a layout, but one that isn't cached.
 */
import { escapeMarkup, KLOR, setPackageField } from "#lib/utils";
import { sql } from "#lib/utils/sql";
import { type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { officeMistake } from "#toolkit/core/office-mistakes";
import type { Row } from "../../tables.ts";
import { readObjectFromDBCache, writeObjectToDBCache } from "../../utils/cache/table-cache.ts";
import { rememberRecordTemplates } from "../lines/record-templates.ts";
import { logger, textOf } from "../logger.ts";
import type { PageDescription, PageLayoutDocument, ProcessType } from "../page-layout.ts";
import { getProcessComponents } from "../process-components.ts";
import { execQuery } from "../query.ts";
import { addFieldMappings } from "./field-mappings.ts";
import { spellFieldNames } from "./field-names.ts";
import { addLinkedProcesses } from "./linked-processes.ts";
import { addMissingLists } from "./missing-lists.ts";
import { addQuestions } from "./questions.ts";
import { lockUnknownReferences, lookupDisplayFields } from "./references.ts";
import { addRules } from "./rules.ts";
import { sectionsByComponent } from "./sections.ts";

type Request = Ask<"DPXDELIVERY.GET_PAGELAYOUT">;
type Process = Row<"SFProcess"> & Partial<Row<"SFPageLayout">>;

/** Returns the layout from which a process's page is built. The finished layout is kept until a new configuration arrives. */
export class GetPageLayout extends Operation<"DPXDELIVERY.GET_PAGELAYOUT"> {
  protected override async perform({ processId = "" }: Request): Promise<PageLayoutDocument> {
    const key = `PURGE_ON_CONFIG_SYNC.GetPageLayout_${processId}`;
    let layout = await readObjectFromDBCache<PageLayoutDocument>(key);
    // An entry without a page counts as not cached and is built again.
    if (!layout?.page) {
      const built = await build(processId);
      layout = built.layout;
      // An incomplete layout is returned for now but not stored, so the next request tries again
      // to read what was missing.
      if (built.isComplete) writeObjectToDBCache(key, layout);
    }
    // Needed for cached layouts too, because they don't pass through `build`.
    rememberRecordTemplates(processId, layout.page.details);
    return layout;
  }

  /**
   * The reply then has only `error`, with the reason as text, in place of a layout.
   */
  protected override recover(reason: unknown, { processId }: Request): { error: string } {
    logger().error(`GetPageLayout Failed: ${processId}: ${reason}`);
    return { error: textOf(reason) };
  }
}

/** Builds a layout. It is incomplete if some of its parts can't be read at the moment. */
async function build(processId: string): Promise<{ layout: PageLayoutDocument; isComplete: boolean }> {
  // Both are read at the same time, and if either fails, so does the build: the components supply
  // the target and the string map.
  const [process, { components, stringMap }] = await Promise.all([
    readProcess(processId),
    getProcessComponents({ processId }).catch((reason) => {
      logger().error("_onGetPageLayoutSuccess failed to get StringMap");
      throw reason;
    }),
  ]);
  const target = components.find(({ component_type }) => component_type === "TARGET");
  // The id stands in if there is no such process or it has no name. The text is escaped here
  // because it becomes part of an error message.
  const name = escapeMarkup(process?.process_name || processId);
  const mistake = (details: unknown) => new Error(officeMistake("part", name, details));
  // A process whose layout isn't stored has null as `page_data` and ends here too.
  if (!process?.page_data || !target) throw mistake("Layout not found");
  const page = readPage(process.page_data, mistake);

  const { headerLayout } = page.header;
  // The column holds text: only "true" switches attachments on, and null or another spelling
  // switches them off.
  setPackageField(headerLayout, "Enable_Attachments__c", target.enable_attachment === "true");
  setPackageField(headerLayout, "Page_Layout_ID__c", target.target_object_label);
  // Each section starts with an empty list, which stays empty for "VIEW RECORD", where no linked
  // processes are added.
  for (const section of page.details) section.linkedProcesses = [];

  const type = process.process_type as ProcessType;
  const sections = sectionsByComponent(page, components);
  await addQuestions(page); // a checklist is stored with its page: without questions it would stay empty for good
  // Waits for all additions even if one fails: the others still complete their part of the page,
  // and none of them changes it after it has been returned.
  const additions = await Promise.allSettled([
    spellFieldNames(page),
    addFieldMappings(page),
    lockUnknownReferences(page),
    // a page that only shows a record needs neither
    ...(type === "VIEW RECORD"
      ? []
      : [addLinkedProcesses(process.process_id, sections), addRules(page, process.process_id, sections)]),
  ]);
  const failures = additions.filter((addition) => addition.status === "rejected");
  for (const { reason } of failures) logger().error(`The layout of ${processId} is not complete: ${reason}`);

  const processType = { key: "PROCESSTYPE", value: type, value1: null, fieldsToNull: null };
  // This has to come after the additions, because `lookupDisplayFields` uses the field names as
  // keys and `spellFieldNames` may have changed them.
  const layout: PageLayoutDocument = {
    response: { dpxProcessType: type, stringMap: [processType, ...stringMap] },
    page,
    processTitle: process.process_name,
    lookupDisplayFieldMap: lookupDisplayFields(page),
  };
  return { layout, isComplete: failures.length === 0 };
}

/**
 * Text that isn't JSON and a page without `details` end in the same kind of error. If `details` is
 * null, the page is accepted and `addMissingLists` makes it an empty list.
 */
function readPage(text: string, mistake: (details: unknown) => Error): PageDescription {
  try {
    const page: PageDescription = JSON.parse(text);
    if (page.details === undefined) throw new Error("No pageLayout.details found");
    addMissingLists(page);
    return page;
  } catch (error) {
    throw mistake(error);
  }
}

async function readProcess(processId: string): Promise<Process | undefined> {
  // The left join keeps a process whose layout is missing, so that the error can still give its
  // name.
  const query = sql`SELECT SFProcess.*, page_data FROM SFProcess
    LEFT JOIN SFPageLayout ON SFPageLayout.page_layout_id = SFProcess.page_layout_id
    WHERE process_unique_id = ${processId}`;
  const [process] = await execQuery<Process>({ query });
  return process;
}

KLOR.Package("com.tarvonel.client.offline.sal.model.dpxdelivery.operations").Class("GetPageLayout", GetPageLayout);
