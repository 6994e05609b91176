import { BaseObject } from "#lib/api";
import { KLOR } from "#lib/utils";
import type { NamedField } from "#modules/com.tarvonel.client.asterwell.offline.model/src/configuration/explorer-configuration";
import { findBy } from "#modules/com.tarvonel.client.asterwell.offline.model/src/event-bus";
import type { Values } from "#modules/com.tarvonel.client.asterwell.offline.model/src/requests";
import {
  CheckGrid,
  fillByText,
  foundRecordsOf,
  openDialog,
  SearchBar,
} from "#modules/com.tarvonel.client.asterwell.ui.components/src/widgets";
import { translate } from "#modules/com.tarvonel.client.asterwell.utils/src/translation";
import { Button, type Model, Store } from "#toolkit/toolkit";

interface ObjectSearchSettings {
  objectName: string;
  /** The request that finds the records, without "ASTERWELL." in front. */
  mvcEvent: string;
  /** Only the name is shown if the office has configured no columns. */
  columns?: NamedField[];
  searchColumns?: NamedField[];
  /** Adds a button for continuing without a record. */
  createHandler?(): void;
}

/** Lets the technician tick records: `const chosen = await ObjectSearch.create({ … }).find()`. */
export class ObjectSearch extends BaseObject {
  constructor(private readonly settings: ObjectSearchSettings) {
    super();
  }

  /**
   * Resolves with the ticked records and all fields that were shown, in the order in which they were ticked. Empty if the
   * technician cancels.
   */
  async find(): Promise<Values[]> {
    const { objectName, mvcEvent, columns: shown = [], searchColumns = [], createHandler } = this.settings;
    const { title, columns, fields, ...search } = await foundRecordsOf(objectName, shown, searchColumns);
    const grid = CheckGrid.create({ columns, store: Store.create(), ariaLabel: title });
    const fill = fillByText(grid, (text) => findBy(mvcEvent, { ...search, text, displayFields: fields }));
    const chosen = openDialog<Model[]>((answer) => {
      const text = translate("IPAD014_TAG086", "Add");
      const add = Button.create({ text, disabled: true, handler: () => answer(grid.getSelections()) });
      grid.on("selectionchange", () => add.setDisabled(grid.getSelectionCount() === 0));
      const create = () => {
        answer();
        createHandler?.();
      };
      const buttons = createHandler && [{ text: translate("GRLENS001_TAG140"), handler: create }];
      return {
        title,
        items: [SearchBar.create({ docked: "top", search: fill, found: grid, buttons }), grid],
        buttons: [add, { text: translate("IPAD026_TAG018", "Cancel"), handler: () => answer() }],
      };
    });
    void fill();
    return ((await chosen) ?? []).map((record) => record.getData() as Values);
  }
}

KLOR.Package("com.tarvonel.client.asterwell.objectsearch").Class("ObjectSearch", ObjectSearch);
