import { BaseObject } from "#lib/api";
import { KLOR } from "#lib/utils";
import { sql } from "#lib/utils/sql";
import type { Row } from "../tables.ts";
import { readFromJSCache, registerJSCache, writeToJSCache } from "../utils/cache/memory-cache.ts";
import { getProcess, type ProcessKey, type ProcessWithMappings } from "../utils/meta-data/processes.ts";
import { logger } from "./logger.ts";
import type { StringMapEntry } from "./page-layout.ts";
import { readOrRetry } from "./query.ts";

/** An object that a process works on: the header, the lines of a section, or the records that new ones are created from. */
export interface ProcessComponent extends ComponentRow {
  advanced_options?: AdvancedOptions | null;
}

interface ComponentRow
  extends Omit<
    Row<"SFProcessComponent">,
    "Id" | "process_id" | "object_name" | "advanced_options" | "doc_template_detail_id"
  > {
  processComponentId: string;
  target_object_name: string;
}

export interface AdvancedOptions {
  /** How lines are sorted: by the first entry, then by the next. */
  lstSortingRec?: SortEntry[];
}

export interface SortEntry {
  /** A field of the line, or of a record that the line refers to: "ZAVAZ__Product__r.Name". */
  queryField?: string;
  /** The field of the line by which the shown values are compared. */
  fieldAPIName?: string;
  sortingOrder?: string | null;
  dataType?: string;
}

export interface ProcessComponents {
  components: ProcessComponent[];
  /** The field that points to the header, by each component's layout id. */
  stringMap: StringMapEntry[];
}

/** Everything needed to open and save a page. */
export interface Transaction extends ProcessComponents {
  process: ProcessWithMappings;
}

const TRANSACTIONS = "DPXDELIVERY.Transactions";

/** Reads a process once for each configuration: opening a page, saving it and adding lines all need it. */
export async function getTransaction(processId = ""): Promise<Transaction> {
  registerJSCache(TRANSACTIONS, 20);
  const known = readFromJSCache<Transaction>(TRANSACTIONS, processId);
  if (known) return known;
  const [[process], components] = await Promise.all([getProcess({ processId }), getProcessComponents({ processId })]);
  if (!process) throw new Error(`There is no process ${processId} with a header on this device`);
  const transaction = { process, ...components };
  writeToJSCache(TRANSACTIONS, processId, transaction);
  return transaction;
}

/** Reads the components of a process, in the configured order. */
export async function getProcessComponents({
  processId = "",
  salesforceProcessId,
}: ProcessKey): Promise<ProcessComponents> {
  const isOfProcess = salesforceProcessId
    ? sql`= ${salesforceProcessId}`
    : sql`IN (SELECT process_id FROM SFProcess WHERE process_unique_id = ${processId})`;
  const query = sql`SELECT Id AS processComponentId, object_name AS target_object_name, component_type, layout_id,
      parent_column, parent_object, expression_id, object_mapping_id, value_mapping_id, target_object_label,
      enable_attachment, advanced_options
    FROM SFProcessComponent WHERE process_id ${isOfProcess} ORDER BY rowid`;
  const rows = await readOrRetry<ComponentRow & { advanced_options: string }>({ query }).fail((reason) =>
    logger().error(`_getProcessComponentsError: ${query} returns ${reason}`),
  );
  return {
    components: rows.map((row) => ({ ...row, advanced_options: KLOR.toObject(row.advanced_options) })),
    stringMap: rows.map(({ layout_id, parent_column, advanced_options }) => ({
      key: layout_id,
      value: parent_column,
      value1: advanced_options,
      fieldsToNull: null,
    })),
  };
}

/** Gives other modules' operations access to the components of a process. */
class Utilities extends BaseObject {
  static getProcessComponents({ onSuccess, onError, ...process }: ComponentsQuestion): void {
    getProcessComponents(process).then(({ stringMap, components }) => onSuccess?.(stringMap, components), onError);
  }
}

interface ComponentsQuestion extends ProcessKey {
  onSuccess?(stringMap: StringMapEntry[], components: ProcessComponent[]): void;
  onError?(reason: unknown): void;
}

KLOR.Package("com.tarvonel.client.offline.sal.model.dpxdelivery.operations").Class("Utilities", Utilities);
