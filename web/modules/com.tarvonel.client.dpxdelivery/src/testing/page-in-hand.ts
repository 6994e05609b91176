import { packageField } from "#lib/utils";
import type { TransactionRecord } from "#modules/com.tarvonel.client.offline.sal.model/src/impl";
import { currentIdOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import { storedValue } from "../engine/values.ts";
import { type DPXPageField, DPXPageReferenceField } from "../engine.ts";
import type { FieldEditor } from "./field-editor.ts";
import type { Grid } from "./grid.ts";
import type { OpenPage } from "./open-page.ts";
import { textOf } from "./stored-records.ts";

/** The changes to a record's fields since its last save. */
export class Input extends Map<string, unknown> {
  readonly #before = new Map<string, unknown>();

  /** If a field gets its old value back, it no longer counts as changed. */
  note(name: string, before: unknown, value: unknown): void {
    if (!this.#before.has(name)) this.#before.set(name, before);
    if (textOf(this.#before.get(name)) === textOf(value)) this.delete(name);
    else this.set(name, value);
  }
}

/** A record's editors, and the input in them. */
export interface Form {
  editors: ReadonlyMap<string, FieldEditor>;
  input: Input;
}

/** What should be in the database after a save. */
export interface Wanted {
  /** Every record of the page, with its changes. */
  kept: Map<string, ReadonlyMap<string, unknown>>;
  removed: string[];
}

interface LineInHand {
  /** Copied lines have no id before they are saved. */
  id?: string;
  input: Input;
}

/** An open page, and everything that the technician has changed there since the last save. */
export class PageInHand {
  #header = new Input();
  /** In the order of the grid's rows. */
  #lines = new Map<Grid, LineInHand[]>();
  #removed: string[] = [];
  readonly #added = new Set<Input>();

  constructor(
    readonly page: OpenPage,
    readonly process: string,
  ) {}

  get header(): Form {
    return { editors: this.page.editors, input: this.#header };
  }

  /** A line whose dialog is open. */
  line(grid: Grid, index: number): Form {
    return { editors: grid.editors, input: this.#linesOf(grid)[index]!.input };
  }

  async addLine(grid: Grid): Promise<number> {
    const input = new Input();
    this.#linesOf(grid).push({ input });
    this.#added.add(input);
    return grid.add();
  }

  async removeLine(grid: Grid, index: number): Promise<void> {
    const [line] = this.#linesOf(grid).splice(index, 1);
    this.#removed.push(line!.id ?? "");
    await grid.remove(index);
  }

  /** To be called after a save, when all records have their ids. */
  wanted(nameOf: (id: string) => string): Wanted {
    const id = this.#record.Id!;
    const parentFields = this.page.engine.getPageMetaData()!.getRawPageMetaData().response.stringMap;
    const lines = [...this.page.grids.values()].flatMap((grid) => {
      const parentField = parentFields.find(({ key }) => key === grid.section.layoutId)!.value;
      return this.#linesOf(grid).map(({ id: lineId = "", input }) => {
        const all = this.#added.has(input) ? new Map([...input, [parentField, id]]) : input;
        return [nameOf(lineId), all] as const;
      });
    });
    return { kept: new Map([[nameOf(id), this.#header], ...lines]), removed: this.#removed.map(nameOf) };
  }

  /** Moves the unsaved changes to the page that is opened after a power cut. */
  resumeOn(page: OpenPage): PageInHand {
    const hand = new PageInHand(page, this.process);
    hand.#header = this.#header;
    hand.#lines = new Map([...page.grids].map(([title, grid]) => [grid, this.#lines.get(this.page.grid(title)) ?? []]));
    hand.#removed = this.#removed;
    for (const input of this.#added) hand.#added.add(input);
    return hand;
  }

  forgetInput(): void {
    this.#header = new Input();
    this.#lines = new Map();
    this.#removed = [];
  }

  get #record(): TransactionRecord {
    return this.page.engine.getTargetData()!.getData()!.getRawValues();
  }

  /** Read from the record, since copied lines get their ids when they are saved, and grids aren't told. */
  #idsOf({ section }: Grid): (string | undefined)[] {
    return this.#record.details?.[section.layoutId]?.lines.map(({ Id }) => Id) ?? [];
  }

  /**
   * Matches the grid's lines to the known input again, since they may have changed: a save may add lines that the order has got
   * since, or bring back one that it couldn't delete, and a line may be removed in another section. After a reload there may be
   * new lines, which have no changes.
   */
  #linesOf(grid: Grid): LineInHand[] {
    const known = this.#lines.get(grid) ?? [];
    const ids = this.#idsOf(grid);
    const lines = grid.rows.map((_, at): LineInHand => {
      const id = ids[at];
      const line = findLine(known, id) ?? (known[at]?.id ? undefined : known[at]) ?? this.#findElsewhere(grid, id);
      return { id, input: line?.input ?? new Input() };
    });
    this.#lines.set(grid, lines);
    return lines;
  }

  /** Sections may overlap, so a line's input may be known from another grid. */
  #findElsewhere(grid: Grid, id?: string): LineInHand | undefined {
    return findLine(
      [...this.#lines].flatMap(([other, lines]) => (other === grid ? [] : lines)),
      id,
    );
  }
}

/** Compares current ids, since the org may have given the line a new one. */
function findLine(lines: LineInHand[], id?: string): LineInHand | undefined {
  return id ? lines.find((line) => line.id && currentIdOf(line.id) === currentIdOf(id)) : undefined;
}

/** Stands for a value that the test can't predict, such as one that a mapping puts into a hidden field. */
export const SOMETHING = Symbol("something");

/** Notes all changes made by `put`, since one choice may change other fields too. Returns them as a text. */
export async function change({ editors, input }: Form, put: () => unknown, field?: DPXPageField): Promise<string> {
  const held = () => new Map([...editors].map(([name, { value }]) => [name, storedValue(value)]));
  const before = held();
  await put();
  const changed = [...held()].filter(([name, value]) => value !== before.get(name));
  for (const [name, value] of changed) {
    // the value wasn't typed, and a formula may compute it again
    if (editors.get(name)!.compositionMetamodel.readOnly) input.set(name, SOMETHING);
    else input.note(name, before.get(name), value);
  }
  if (field instanceof DPXPageReferenceField) {
    for (const name of mappedFields(field)) if (!editors.has(name)) input.set(name, SOMETHING);
  }
  return changed.map(([name, value]) => `${name} = ${JSON.stringify(value)}`).join(", ");
}

function mappedFields({ owner, fieldMappingId }: DPXPageReferenceField): string[] {
  const { lstObjectMapInfo = [] } = owner.root.getRawPageMetaData().page;
  const { fields } = lstObjectMapInfo.find(({ mapId }) => mapId === fieldMappingId)?.objectMap ?? { fields: [] };
  return fields.map(({ fieldMapRecord }) => packageField(fieldMapRecord, "Target_Field_Name__c")!);
}
