import { sql, sqlName } from "#lib/utils/sql";
import { wrap } from "#modules/com.tarvonel.client.data/src/impl";
import { type DisplayFields, knownDisplayFields } from "../../utils/data/reading/record-query.ts";
import { evaluate, type Reasoned } from "../../utils/expressions/evaluate.ts";
import { fieldNamed, shareDescribe } from "../../utils/meta-data/describes.ts";
import { getIdForTable } from "../../utils/meta-data/object-maps.ts";
import { FieldSet } from "../../utils/records/field-set.ts";
import { OfflineRecord } from "../../utils/records/record.ts";
import { allIdsOf } from "../../utils/sync-data/open-records.ts";
import { logger } from "../logger.ts";
import type { ProcessComponent, SortEntry } from "../process-components.ts";
import { orderOfLines } from "./line-order.ts";
import { type LineRow, namedReferences, readLineRows } from "./line-rows.ts";

interface LinesWanted {
  sorting?: readonly SortEntry[];
  /** The expression that the lines have to meet. */
  expressionId?: string | null;
  /** The ids of lines that are read even if they don't meet the expression. */
  edited?: readonly string[];
  displayFields?: DisplayFields;
}

/** Reads the lines of one record. Sections that show the same lines share a query. */
export class LineReader {
  readonly #readings = new Map<string, Promise<LineRow[]>>();

  constructor(private readonly parentId: string) {}

  async read(
    { target_object_name: table, parent_column }: ProcessComponent,
    { sorting = [], expressionId, edited = [], displayFields }: LinesWanted,
  ): Promise<OfflineRecord[]> {
    if (!getIdForTable(table)) return []; // the technician may not see such lines
    const { fields } = await shareDescribe(table);
    if (!fieldNamed(fields, parent_column)) return []; // the technician may not see to which record a line belongs
    const shown = namedReferences(fields, await knownDisplayFields(fields, displayFields));
    const rowsInOrder = (order = sql``, references = shown) => {
      const isLine = sql`MAIN.${sqlName(parent_column)} IN (${allIdsOf(this.parentId)})`;
      const query = sql`SELECT * FROM ${sqlName(table)} AS MAIN WHERE ${isLine} ${order}`;
      const key = JSON.stringify([query, references]);
      const reading = this.#readings.get(key) ?? readLineRows(query, references);
      this.#readings.set(key, reading);
      return reading;
    };
    const order = orderOfLines(sorting, await FieldSet.getFieldSet(table));
    const rows = await rowsInOrder(order).catch((reason) => {
      logger().error(`ERROR IN _getLineItemRecords: ${reason}`);
      if (!order) throw reason;
      return rowsInOrder(); // an order that the database doesn't understand must not hide the lines
    });
    // conditions compare the names of referenced records, even if the page shows another of their fields
    const named = namedReferences(fields);
    const isShownByName = named.every(({ names }, at) => String(names) === String(shown[at]!.names));
    const judged = expressionId && !isShownByName ? await rowsInOrder(undefined, named) : rows;
    const values = new Map(judged.map((row) => [row.stored["Id"], row.values]));
    const recordOf = ({ stored }: LineRow) => ({ ...values.get(stored["Id"]), attributes: { type: table } });
    const fit = new Set(await qualifying(rows, recordOf, expressionId));
    const editedIds = new Set(edited.flatMap(allIdsOf));
    const wanted = rows.filter((row) => fit.has(row) || editedIds.has(String(row.stored["Id"])));
    await FieldSet.getFieldSet(table); // `lineOf` needs the fields, and a new configuration may have just replaced them
    return wanted.map((row) => lineOf(row, table));
  }
}

/** Returns the items that meet an expression, or all items if nobody can check it. */
export async function qualifying<Item>(
  items: Item[],
  recordOf: (item: Item) => OfflineRecord | Record<string, unknown>,
  expressionId?: string | null,
): Promise<Item[]> {
  if (!expressionId || items.length === 0) return items;
  const verdicts = (await evaluate({ expressionId, data: items.map(recordOf), returnMessage: true })) as Reasoned[];
  const isChecked =
    verdicts.length === items.length && !verdicts.some(({ isUnread, isUncheckable }) => isUnread || isUncheckable);
  if (isChecked) return items.filter((_, index) => verdicts[index]!.result);
  logger().error(`ERROR in _runExpressionOnLineItems: ${expressionId} has no verdict on ${items.length} records`);
  return items;
}

/** A line that is in two sections becomes two records, each with its own memory of the stored row. */
function lineOf({ stored, values }: LineRow, table: string): OfflineRecord {
  const line = OfflineRecord.ofRow(stored, table, values);
  for (const { name } of line.getFieldsByType("picklist")) line[name] = wrap(name, line[name]); // even an empty choice
  line.messupData();
  return line;
}
