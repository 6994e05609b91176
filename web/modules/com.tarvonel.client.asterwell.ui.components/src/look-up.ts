/*
 * Runs a first search before anything is shown: if it finds nothing, the technician gets a message
 * instead of an empty dialog. Otherwise a dialog opens with the grid already filled, and its
 * search bar refills the same grid through the same function. Choosing a row closes the dialog and
 * gives the row's values to the caller.
 */
import type { NamedField } from "#modules/com.tarvonel.client.asterwell.offline.model/src/configuration/explorer-configuration";
import type { FieldDescribes, Values } from "#modules/com.tarvonel.client.asterwell.offline.model/src/requests";
import { translate } from "#modules/com.tarvonel.client.asterwell.utils/src/translation";
import { Grid, type Model, Store } from "#toolkit/toolkit";
import { openDialog } from "./dialog.ts";
import { fillByText } from "./fill-by-text.ts";
import { foundRecordsOf } from "./found-records.ts";
import { alert } from "./questions.ts";
import { SearchBar } from "./search-bar.ts";

/** The text to look for, and the fields to search and to return. */
export interface RecordQuestion {
  objectName: string;
  fields: string[];
  searchFields: string[];
  fieldsDescribe: FieldDescribes;
  text: string;
}

export interface Lookup {
  title: string;
  objectName: string;
  /** Only the name is shown if the office has configured no columns. */
  columns?: NamedField[];
  searchColumns?: NamedField[];
  /**
   * Called for the first search and again for later ones; only the text changes between the calls.
   */
  find(question: RecordQuestion): PromiseLike<Values[]>;
}

/** Lets the technician choose a record. Resolves with undefined if they choose none. */
export async function lookUp({
  title,
  objectName,
  columns: shown = [],
  searchColumns = [],
  find,
}: Lookup): Promise<Values | undefined> {
  const { columns, fields, searchFields, fieldsDescribe } = await foundRecordsOf(objectName, shown, searchColumns);
  const grid = Grid.create({ columns, store: Store.create(), ariaLabel: title });
  const fill = fillByText(grid, (text) => find({ objectName, fields, searchFields, fieldsDescribe, text }));
  // Without an argument the text is "", so the first search isn't narrowed by any words.
  const found = await fill();
  if (found.length === 0) {
    // No dialog has taken over the grid yet, so nothing else would destroy it.
    grid.destroy();
    await alert({ message: translate("GRLENS001_TAG123") });
    return undefined;
  }
  const chosen = await openDialog<Model>((answer) => {
    // A single selection is the answer, so there is no button to confirm it.
    grid.on("select", (_grid: Grid, record: Model) => answer(record));
    return {
      title,
      titleButtons: [{ text: translate("GRLENS001_TAG098"), handler: () => answer() }],
      items: [SearchBar.create({ docked: "top", search: fill, found: grid, isScannable: true }), grid],
    };
  });
  // `chosen` is undefined after Escape or the title button, and so is the result.
  return chosen?.getData() as Values | undefined;
}
