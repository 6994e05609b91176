import { isEmpty, KLOR } from "#lib/utils";
import type { PageDataSet } from "#modules/com.tarvonel.client.offline.sal.model/src/impl";
import { currentIdOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import { translatePage, translatePageWords } from "#toolkit/core/texts";
import { KLORStore } from "#toolkit/shared/data";
import type { Model } from "#toolkit/toolkit";
import { isSameValue, pairOf } from "../../engine/values.ts";
import type {
  ChangedLine,
  DPXPageDetail,
  DPXPageField,
  FlatLine,
  FlatLines,
  LineRow,
  Validation,
} from "../../engine.ts";
import type { LineOptions, LineSection, ShownLines } from "../hosts.ts";
import { changesIn, wholeLine } from "./changed-line.ts";
import type { WrongLine } from "./issue-indicator.ts";

const NUMBERS = ["double", "currency", "int", "percent"];

/** The lines of a section as they appear on screen. The page provides them, and reads the changes back. */
export class SectionLines {
  readonly store: KLORStore;
  /** The lines that the page is giving to the section aren't input. */
  #isGiven = false;
  /** Each row as the page gave it. */
  readonly #given = new WeakMap<Model, FlatLine>();

  constructor(
    private readonly section: LineSection,
    /** Whether an added line opens at once to be filled in and checked. */
    private readonly opensAdded: boolean,
  ) {
    this.store = KLORStore.create({ fields: numbersIn(this.fields) });
    this.store.on("update", (_store: unknown, line: Model, names: string[]) => this.#takeInput(line, names));
  }

  /** Ties the finished section to the page, which asks the section itself, since other modules may extend it. */
  bind(): void {
    const { section } = this;
    const show: SectionLines["show"] = (...lines) => {
      this.#isGiven = true;
      try {
        section.setValueHandler(...lines);
      } finally {
        this.#isGiven = false;
      }
    };
    const binding = this.#model.bindGrid(show as never, () => this.#changesIn(section.getValueHandler()), this);
    binding.setValidator({ handler: () => section.validationHandler() });
  }

  get #model(): DPXPageDetail {
    return this.section.getSectionModel();
  }

  get fields(): DPXPageField[] {
    return this.#model.shownFields;
  }

  /** The section's title, with the number of its lines. */
  get title(): string {
    return `${this.#model.title} (${this.store.getCount()})`;
  }

  /** The line's place on the page, however the lines are sorted on screen. */
  placeOf(line: Model): number {
    const id = line.get("Id");
    return id ? this.#pageLines().findIndex(({ Id }) => Id === id) : this.store.getAll().indexOf(line);
  }

  /** A sync may have given the line its final id meanwhile. */
  find(id: string): Model | undefined {
    return this.store.getAll().find((line) => currentIdOf(line.get("Id") as string) === currentIdOf(id));
  }

  #pageLines(): FlatLine[] {
    const { root, layoutId } = this.#model;
    return root.getDataModel().getDetailValueFromPath(`details.${layoutId}`).lines;
  }

  openWrong({ id, place }: WrongLine): void {
    const line = id ? this.find(id) : this.store.getAll()[place];
    if (line) this.open(line);
  }

  /** Ignores further taps while a line is open. */
  open(line: Model, viewId = "editdetails", fieldName?: string): void {
    const view = this.section.getView();
    if (view.__selected) return;
    view.__selected = true;
    view.handOver.editRecordStore = line;
    const options: LineOptions = {
      detailId: this.#model.layoutId,
      recordId: line.get("Id") as string,
      rowIndex: this.store.indexOf(line),
      detailStore: this.store.getRange(),
      fieldName,
    };
    try {
      view.showViewInDialog({ view: viewId, options: { ...options } });
    } catch (reason) {
      view.__selected = false;
      throw reason;
    }
  }

  /** Called after lines were added, or with none after a failure. A single new line opens to be filled in. */
  openAdded(records: PageDataSet[]): void {
    const view = this.section.getView();
    view.__selected = false;
    if (records.length === 0) tellNotAdded();
    if (records.length !== 1 || !this.opensAdded || view.isHidden()) return; // hidden if the technician has left the page
    const { Id } = records[0]!.sobjectinfo as { Id?: string };
    const index = this.store.findBy((line) => line.get("Id") === Id);
    if (index >= 0) this.open(this.store.getAt(index)!);
  }

  // What the section does for the page, and for other modules

  show(lines: ShownLines, notice?: { type: string }): void {
    if (Array.isArray(lines)) this.#remove(lines);
    else if ("values" in lines) this.#change(lines);
    else if (notice?.type === "ADDED") this.store.add(lines.lines);
    else if (!notice) this.#replace(lines);
  }

  #replace(lines: FlatLines): void {
    this.store.setData(lines.lines);
    if (this.#isGiven) return;
    const { root, layoutId } = this.#model;
    root.getDataModel().noteChange();
    root.getDataModel().setDetailValueToPath(`details.${layoutId}`, lines);
  }

  #change({ Id, values }: ChangedLine): void {
    const line = this.find(Id);
    if (!line) return;
    for (const [name, pair] of values) this.#model.fill(line as unknown as LineRow, name, pair);
  }

  #remove(deleted: { rowIndex: number }[]): void {
    const ids = new Set<unknown>(this.#pageLines().map(({ Id }) => Id));
    const isGone = (line: Model, place: number) => {
      const id = line.get("Id");
      return id ? !ids.has(id) : deleted.some(({ rowIndex }) => rowIndex === place);
    };
    this.store.remove(this.store.getAll().filter(isGone));
  }

  /** In the page's own order: sorting lines on screen doesn't change it. */
  read(): FlatLines {
    // lines are read at each change of focus, and nearly all of them are as the page gave them
    const read = (row: Model) => (isUntouched(row) ? { ...this.#givenTo(row) } : wholeLine(row.raw, this.#typeOf));
    return { lines: this.store.getAll().map(read) };
  }

  #changesIn({ lines }: FlatLines): FlatLines {
    const rows = this.store.getAll();
    const byId = new Map(rows.map((row) => [row.raw["Id"], row]));
    const rowOf = ({ Id }: FlatLine, place: number) => (Id ? byId.get(Id) : rows[place]);
    return { lines: lines.map((line, place) => changesIn(line, this.#givenTo(rowOf(line, place)))) };
  }

  #givenTo(row?: Model): FlatLine {
    if (!row) return {};
    const given = this.#given.get(row) ?? wholeLine(row.__settings, this.#typeOf);
    this.#given.set(row, given);
    return given;
  }

  readonly #typeOf = (fieldName: string) => this.#model.getFieldInfo(fieldName)?.datatype;

  validate(): Validation {
    const errorCorrectionhandler = (params?: unknown) => this.section.errorCorrectionhandler(params);
    const missing = this.opensAdded && this.#findMissing();
    if (missing) {
      const text = translatePage("TAG0086", "The field {{fieldName}} is required");
      const message = `${this.#model.title}: ${text.replace("{{fieldName}}", () => missing.fieldLabel)}`;
      return { isValid: false, message, errorCorrectionhandler };
    }
    const { actionOnZeroLines, isCreateable, objectName, root } = this.#model;
    const isWarning = actionOnZeroLines === "Warn";
    // a missing line is no issue if the technician can't add any: only the office may, or it hides all their fields
    const isAsked = (isWarning || actionOnZeroLines === "Disallow") && isCreateable && this.fields.length > 0;
    if (this.store.getCount() > 0 || !isAsked) return { isValid: true };
    return {
      isValid: isWarning,
      ...(isWarning && { additionalInfo: { isWarning } }),
      message: `${this.#whichOfSeveral()}${root.getObjectLabel(objectName)}${isWarning ? translatePage("TAG053", " has no lines.") : translatePage("TAG052", " needs at least one line.")}`,
      errorCorrectionhandler,
    };
  }

  /** Parts and labour may be lines of the same object. Then the object's name alone doesn't say which of them are missing. */
  #whichOfSeveral(): string {
    const { objectName, root, title } = this.#model;
    return root.lineSections.filter((section) => section.objectName === objectName).length > 1 ? `${title}: ` : "";
  }

  /** A required field that is still empty in a new line, which a power cut may have left unconfirmed. */
  #findMissing(): DPXPageField | undefined {
    const unconfirmed = this.store.getAll().filter((line) => line.get("__new"));
    const isMissing = ({ fieldName }: DPXPageField) => unconfirmed.some((line) => isEmpty(line.get(fieldName)));
    return this.fields.find((field) => field.required && !field.readOnly && isMissing(field));
  }

  /** Takes what was written into a row itself, as cells do that can be edited. The name of a record isn't enough to refer to it. */
  #takeInput(line: Model, names: string[]): void {
    for (const name of new Set(names.map((column) => column.replace(/__key$/, "")))) {
      const [value, pair, type] = [line.get(name), line.get(`${name}__key`), this.#typeOf(name)];
      const isPairNew = pair !== line.raw[`${name}__key`];
      const isNameAlone = type === "reference" && !isPairNew && typeof value === "string" && value !== "";
      const isUseless = isNameAlone || Number.isNaN(value); // not a number
      if (!type || isUseless || (!isPairNew && isSameValue(value, line.raw[name], type))) continue;
      this.#model.fill(line as unknown as LineRow, name, { ...pairOf(isPairNew ? pair : value) });
      this.#model.root.getDataModel().noteChange();
    }
  }
}

/** The lines of a section on the page that is open. */
export function shownLinesOf(section: DPXPageDetail): SectionLines | undefined {
  const { editor } = section.getDataBinding() ?? {};
  return editor instanceof SectionLines ? editor : undefined;
}

function isUntouched({ raw, __settings: given }: Model): boolean {
  for (const column in raw) if (raw[column] !== given[column]) return false;
  return true;
}

export function isNumber({ datatype }: Pick<DPXPageField, "datatype">): boolean {
  return NUMBERS.includes(datatype);
}

/** Declares the number fields for a store. Otherwise it would sort numbers that are stored as texts alphabetically. */
export function numbersIn(fields: Pick<DPXPageField, "fieldName" | "datatype">[]) {
  return fields.filter(isNumber).map(({ fieldName }) => ({ name: fieldName, type: "number" }));
}

export function tellNotAdded(): void {
  KLOR.Msg.toast({ text: translatePageWords("The line could not be added. Please try again.") });
}
