import { KLOR } from "#lib/utils";
import { isAbsent, isRecord, type Members, memberOf, textOf } from "../expressions/values.ts";
import type { JSExpressionEngine } from "./js-expression-engine.ts";
import { MarkupNodeProcessor, type NodeToFill, type ParsedText } from "./node-processor.ts";
import { asMarkup, fillWithMarkup } from "./record-text.ts";

/** A column shows a field of each record, or else a text with expressions. */
interface Column {
  path: string[];
  text: ParsedText;
}

/** Gives a table a row for each record of a list. The table's head says what the columns show. */
export class TableNodeProcessor extends MarkupNodeProcessor {
  override process(item: NodeToFill): boolean {
    const table = item.node as HTMLTableElement;
    const expression = this.expressionOf(table);
    const records = item.jsee.evalExpression(expression);
    if (!Array.isArray(records) || records.length === 0) return true;

    const columns = [...(table.tHead?.rows[0]?.cells ?? [])].map((cell) => this.#columnOf(cell));
    const alias = expression.slice("$D.".length);
    const rows = document.createDocumentFragment();
    const emptyRow = rowOf(columns.length);
    for (const record of records) {
      this.assignContext(item.jsee, alias, record); // while this row is filled, the alias means its record only
      const row = emptyRow.cloneNode(true) as HTMLTableRowElement;
      let cell = row.firstElementChild;
      for (const column of columns) {
        fillWithMarkup(cell!, this.#markupOf(record, column, item));
        cell = cell!.nextElementSibling;
      }
      rows.append(row);
    }
    this.assignContext(item.jsee, alias, records);
    (table.tBodies[0] ?? table.createTBody()).prepend(rows);
    // a foot before the lines is printed on every page, as if it were that page's total
    if (table.tFoot) table.append(table.tFoot);
    return true;
  }

  assignContext(jsee: JSExpressionEngine, alias: string, value: unknown): void {
    jsee.addContext({ [alias]: value }, "$D");
  }

  #columnOf(cell: Element): Column {
    const data = this._removeControlCharacters(cell.getAttribute("klor-data") ?? "");
    return { path: this.expressionOf(cell).split("."), text: this.parseforExpressions(data) };
  }

  #markupOf(record: Members, { path, text }: Column, item: NodeToFill): string {
    const value = fieldAt(record, path);
    const isEmpty = isAbsent(value) || value === "" || (Array.isArray(value) && value.length === 0);
    return isEmpty ? this.replaceExpressions(text, item) : asMarkup(textOf(value));
  }
}

function rowOf(length: number): HTMLTableRowElement {
  const row = document.createElement("tr");
  for (let count = 0; count < length; count++) {
    const cell = document.createElement("td");
    cell.align = "center";
    row.append(cell);
  }
  return row;
}

/** "Product__c" is the id of the related record, "Product__c.Name" its name. */
function fieldAt(record: Members, path: string[]): unknown {
  let value: unknown = record;
  for (const name of path) {
    if (isAbsent(value)) return undefined;
    value = memberOf(value, name);
  }
  return path.length === 1 && isRecord(value) && value["Id"] ? value["Id"] : value;
}

KLOR.Package("com.tarvonel.client.dpxopdocdelivery.engine").Class("TableNodeProcessor", TableNodeProcessor);
