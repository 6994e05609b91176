/** Lists and trees that can be searched on the screen itself, by any text in them. */
import { Grid, type Model, type NodeRecord, type Row, SelectField, Store, Tree } from "#toolkit/toolkit";

export class KLORStore extends Store {
  /** Shows the records that have the text in any field, or all records without a text. */
  searchStore(text = ""): void {
    search(this, text);
  }

  getStoreRecords(): Row[] {
    return valuesIn(this)!;
  }
}

export class KLORGrid extends Grid {
  search(text = ""): void {
    search(this.getStore(), text);
  }

  addItems(records?: Row[] | null): void {
    this.getStore()?.add(records ?? []);
  }

  getRecords(): Row[] | undefined {
    return valuesIn(this.getStore());
  }
}

export class KLORComboBox extends SelectField {
  getRecords(): Row[] | undefined {
    return valuesIn(this.getStore());
  }
}

export class KLORTree extends Tree {
  #wanted = "";

  /** Highlights all nodes whose names contain the text. */
  search(text = ""): void {
    this.#wanted = text;
    this.__draw();
  }

  clearSearch(): void {
    this.search();
  }

  protected override __rowClassesOf(record: Model): string[] {
    const isFound = this.#wanted !== "" && holds((record as NodeRecord).node.text, this.#wanted);
    return [...super.__rowClassesOf(record), isFound ? "klor-tree-search-node-highlight" : ""];
  }
}

function search(store: Store | undefined, text: string): void {
  if (text) store?.filterBy(({ data }) => Object.values(data).some((value) => holds(value, text)));
  else store?.clearFilter();
}

function holds(value: unknown, text: string): boolean {
  return String(value ?? "")
    .toLowerCase()
    .includes(text.toLowerCase());
}

/** The rows without the ids that only the store uses. */
function valuesIn(store?: Store): Row[] | undefined {
  return store?.getRange().map(({ data: { id: _own, ...values } }) => values);
}
