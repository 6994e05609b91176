import { DatetimeUtil } from "#lib/datetimeutils";
import { KLOR, packageName } from "#lib/utils";
import { sortingOf } from "../dpxdeliveryoperations/page-data/line-order.ts";
import type {
  AliasData,
  DocumentData,
  DocumentRecord,
  SpecialFields,
  TemplateFields,
} from "../dpxopdocdeliveryoperations/requests.ts";
import type { Row } from "../tables.ts";
import type { Reasoned } from "../utils/expressions/evaluate.ts";
import { fieldNamed, shareDescribe } from "../utils/meta-data/describes.ts";
import { getIdForTable, isTableInDatabase } from "../utils/meta-data/object-maps.ts";
import { execQuery } from "../utils/query.ts";
import { selectFrom } from "../utils/statements.ts";
import { allIdsOf } from "../utils/sync-data/open-records.ts";
import { Data, Expressions } from "../utils.ts";
import { type AliasPlan, planAlias } from "./alias-plan.ts";
import { findDocumentProcess } from "./document-process.ts";
import { readTemplateDetails } from "./document-template.ts";
import { attachRelated, only } from "./related-records.ts";
import { sortRecords } from "./sort-records.ts";

type Detail = Row<"SFDocTemplateDetail">;
type Component = Row<"SFProcessComponent">;

/**
 * Reads everything that the template of a process shows of a record. Fails if something can't be read. Otherwise the
 * customer might sign a document with missing lines and a wrong total. A list is left out, and named, if nobody can tell
 * which records belong to it.
 */
export async function readDocumentData(processId: string, recordId: string): Promise<DocumentData> {
  const process = await findDocumentProcess(processId);
  const [details, components] = await Promise.all([
    readTemplateDetails(process?.templateId),
    process ? readComponents(process.id) : [],
  ]);
  const aliases = await Promise.all(
    details.map(async (detail) => {
      const component = components.findLast(({ doc_template_detail_id }) => doc_template_detail_id === detail.Id);
      return [detail.alias, await readAlias(detail, recordId, component)] as const;
    }),
  );
  const data = new Map(aliases);
  return {
    Status: true,
    Message: "",
    DocumentData: [...data.values()].filter((alias) => alias !== undefined),
    UncheckableLists: [...data.keys()].filter((alias) => !data.get(alias)),
  };
}

function readComponents(process_id: string): PromiseLike<Component[]> {
  return execQuery<Component>({ query: selectFrom("SFProcessComponent", { process_id }) });
}

/** Returns nothing if nobody can tell, until the office changes it, which records belong to the alias. */
async function readAlias(detail: Detail, recordId: string, component?: Component): Promise<AliasData | undefined> {
  const { Id, alias, object_name, fields } = detail;
  const criteria = sortingOf({ advanced_options: KLOR.toObject(component?.advanced_options || null) });
  const plan = planAlias(KLOR.toObject<TemplateFields | null>(fields)?.Metadata ?? [], criteria);
  const rows = await readRows(detail, recordId);
  const expressionId = component?.expression_id;
  const records = rows && expressionId ? await qualifying(rows, expressionId, object_name) : rows;
  if (!records) return undefined;
  await attachRelated(records, plan.references);
  const sorted = sortRecords(records, criteria);
  return {
    Key: alias,
    Records: expressionId ? sorted.map((record) => only(record, shownMembers(plan, object_name))) : sorted,
    SpecialFields: records.map((record) => timesOf(record, plan)),
    docTemplateDetailId: Id,
  };
}

/**
 * Reads the records of one alias. Nobody can tell which they are if the technician may not see their object, or the field that
 * links them to the document's record.
 */
async function readRows(
  { object_name, header_ref_fld }: Detail,
  recordId: string,
): Promise<DocumentRecord[] | undefined> {
  if (!getIdForTable(object_name) || !isTableInDatabase(object_name)) return undefined;
  if (!fieldNamed((await shareDescribe(object_name)).fields, header_ref_fld)) return undefined;
  const query = selectFrom<string>(object_name, { [header_ref_fld]: allIdsOf(recordId) });
  return execQuery<DocumentRecord>({ query });
}

/** Returns nothing if the conditions can't be checked: "not met" would be another answer. */
async function qualifying(
  rows: DocumentRecord[],
  expressionId: string,
  type: string,
): Promise<DocumentRecord[] | undefined> {
  // conditions compare the names of related records
  const data = await Data.getAllReferences({ data: rows.map((row) => ({ ...row, attributes: { type } })) });
  const verdicts = (await Expressions.evaluate({ expressionId, data, returnMessage: true })) as Reasoned[];
  if (verdicts.some(({ isUncheckable }) => isUncheckable)) return undefined;
  if (verdicts.some(({ isUnread }) => isUnread)) throw new Error(`Can't read the expression ${expressionId}`);
  return rows.filter((_, index) => verdicts[index]?.result === true);
}

/**
 * Returns the members that the template shows. A checklist's answers are always included, even though the template
 * doesn't name them.
 */
function shownMembers({ columns, references }: AliasPlan, type: string): string[] {
  const answers = type === packageName("Checklist__c") ? ["ChecklistJSON__c", "ChecklistMetaJSON__c"] : [];
  return [...columns, ...references.map(({ member }) => member), ...answers.map(packageName)];
}

/** Returns times on the technician's clock. Dates are the same everywhere. */
function timesOf(record: DocumentRecord, { times }: AliasPlan): SpecialFields {
  const values = times.map(({ Key, Info }) => {
    const [relation = "", field] = Key.split(".");
    const value = field ? (record[relation] as Partial<DocumentRecord>)[field] : record[Key];
    const isMoment = Info === "datetime" && value;
    return { Key, Info, Value: isMoment ? DatetimeUtil.convertToTimezone(String(value)) : value };
  });
  return { Key: record.Id, Value: values };
}
