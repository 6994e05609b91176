/*
 * Stands in for the grid component of a page section. The constructor binds two callbacks: the
 * section pushes added, deleted and changed lines through one, and reads the edits back through
 * the other. An edit runs in a fixed order: open the line, set values through the section's
 * bindings, then confirm. Adding and removing go through the section or its engine and don't touch
 * the rows themselves.
 */
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import { currentIdOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import type { ChangedLine, DPXPageDetail, DPXPageField, FlatLine, FlatLines, LineRow } from "../engine.ts";
import { changesIn, wholeLine } from "../screens/edit/changed-line.ts";
import { editorFor, type FieldEditor } from "./field-editor.ts";

interface GridNotice {
  type: "ADDED" | "DELETED" | "CHANGED";
}

type GridRow = Required<LineRow> & { data: FlatLine; settings: FlatLine };

/** Holds the lines of a section, and edits one at a time, as a grid on a screen would. */
export class Grid {
  rows: GridRow[] = [];
  /** The editors of the line whose dialog is open. */
  editors = new Map<string, FieldEditor>();

  constructor(readonly section: DPXPageDetail) {
    section.bindGrid(this.#show as never, this.#read as never, this);
  }

  get lines(): FlatLine[] {
    return this.rows.map(({ data }) => data);
  }

  /** Adds a line, fills it in, and returns its index. */
  async add(values: Record<string, unknown> = {}): Promise<number> {
    // Waits for the section to report completion, and any number but 1 is an error. The new line
    // is then taken to be the last row: with two rows before, its index is 2.
    const isAdded = new Promise<number>((onAddRecordsComplete) => void this.section.addNew({ onAddRecordsComplete }));
    if ((await isAdded) !== 1) throw new Error(`No line was added to ${this.section.title}`);
    this.edit(this.rows.length - 1, values);
    return this.rows.length - 1;
  }

  /** Opens the dialog of a line, changes fields, and confirms. */
  edit(index: number, values: Record<string, unknown>): void {
    this.openLine(index);
    for (const [name, value] of Object.entries(values)) this.section.getBindingHash()[name]!.setValue(value);
    this.confirmLine();
  }

  openLine(index: number): void {
    const fields = this.section.getChildNode("fields") as DPXPageField[];
    // Each editor binds itself to its field in its constructor, so the editors are created before
    // the bindings are executed.
    this.editors = new Map(fields.map((field) => [field.fieldName, editorFor(field)]));
    this.section.setExtendedEditRowBindingContext(this.rows[index]);
    this.section.executeBindings();
  }

  confirmLine(): void {
    // Persisting comes first because leave unbinds each editor from its field.
    this.section.extendedEditPersistBindings();
    for (const editor of this.editors.values()) editor.leave();
    this.section.resetRowBindingContext();
  }

  /** Removes a line, as if the technician had confirmed it. */
  async remove(rowIndex: number): Promise<void> {
    const { root, layoutId: alias } = this.section;
    const data = root.getDataModel().getData()!;
    await request(root.getDeliveryEngine(), "DPXDELIVERY.DELETE_RECORDS", { alias, data, records: [{ rowIndex }] });
  }

  #show(this: Grid, records: FlatLines | ChangedLine | { rowIndex: number }[], notice?: GridNotice): void {
    if (Array.isArray(records)) {
      for (const { rowIndex } of records) this.rows.splice(rowIndex, 1);
      return;
    }
    if ("values" in records) {
      // Both ids pass through currentIdOf before they are compared. A change for a line that isn't
      // in the rows is ignored.
      const row = this.rows.find(({ data }) => currentIdOf(data.Id) === currentIdOf(records.Id));
      if (row) for (const [name, pair] of records.values) this.section.fill(row, name, pair);
      return;
    }
    const rows = records.lines.map((data) => {
      const set = (name: string, value: unknown) => {
        data[name] = value;
      };
      // The copies are shallow and separate, so set writes to data alone. When the section reads
      // the lines, raw is compared with settings, not with data.
      return { data, raw: { ...data }, settings: { ...data }, set };
    });
    // Without an ADDED notice, the given lines replace all rows.
    this.rows = notice?.type === "ADDED" ? [...this.rows, ...rows] : rows;
  }

  #read(this: Grid): FlatLines {
    const typeOf = (name: string) => this.section.getFieldInfo(name)?.datatype;
    return {
      lines: this.rows.map(({ raw, settings }) => changesIn(wholeLine(raw, typeOf), wholeLine(settings, typeOf))),
    };
  }
}
