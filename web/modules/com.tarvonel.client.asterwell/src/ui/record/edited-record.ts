import { ask } from "#modules/com.tarvonel.client.asterwell.offline.model/src/event-bus";
import type { StoredRecord } from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import type {
  SaveOutcome,
  SaveQuestion,
  Values,
} from "#modules/com.tarvonel.client.asterwell.offline.model/src/requests";
import { changeLog } from "#modules/com.tarvonel.client.asterwell.offline.model/src/utils/sync-data";
import { forgetHeldEdit, holdEdit } from "./held-edits.ts";

/** What all records of an object have in common. */
export type RecordInfo = Pick<SaveQuestion, "objectName" | "meta" | "dataValidationRules" | "requiredFields">;

/** A text in the midst of being typed. */
export interface Typing {
  name: string;
  /** Up to the last pause. */
  typed?: Values[string];
  /** What is stored since then: its beginning, unless the rules have refused that. */
  begun?: Values[string];
  /** What was stored before it. */
  before?: Values[string];
}

const SAVED: SaveOutcome = { errors: [], warnings: [], isSaved: true };

/** The latest save of each record, until it ends. The next one comes after it, and writes only what it has left. */
const saves = new Map<string, { record: EditedRecord; end: Promise<unknown> }>();

let begunSaves = 0;

/** Ends when all that is typed into a record is stored. */
export async function savesEnd(recordId: string): Promise<void> {
  while (savesOf(recordId).length > 0) await Promise.all(savesOf(recordId));
}

/** Reads a record as it is after all that is typed into it meanwhile. */
export async function readAfterSaves<Row>(recordId: string, read: () => Promise<Row>): Promise<Row> {
  for (;;) {
    await savesEnd(recordId);
    const begunBefore = begunSaves;
    const row = await read();
    if (begunSaves === begunBefore) return row;
  }
}

/** A sync may have given the record another id. */
function savesOf(recordId: string): Promise<unknown>[] {
  return changeLog()
    .allIdsOf(recordId)
    .flatMap((id) => saves.get(id)?.end ?? []);
}

export function recordsBeingSaved(): EditedRecord[] {
  return [...saves.values()].map(({ record }) => record);
}

/** A record on its page, with what the technician has changed. It remains itself when the page shows another one. */
export class EditedRecord {
  values: Values & { Id: string };
  /** What the rules object to in it. */
  findings?: SaveOutcome;
  #stored: Values;
  #isHeld: boolean;

  /** `values` are those of a record that was edited before, and `typing` is what the last save has ended. */
  constructor(
    private readonly info: RecordInfo,
    row: StoredRecord,
    values: Values = {},
    public typing?: Typing,
  ) {
    this.#stored = row as Values;
    this.values = { ...this.#stored, ...values, Id: row.Id };
    this.#isHeld = !this.isStored;
  }

  toJSON(): ConstructorParameters<typeof EditedRecord> {
    return [this.info, this.#stored as StoredRecord, this.values, this.typing];
  }

  get id(): string {
    return this.values.Id;
  }

  /** As it was read, or saved last. */
  get stored(): Readonly<Values> {
    return this.#stored;
  }

  /** Empty for a record without one. */
  get name(): string {
    return String(this.values["Name"] ?? "");
  }

  /** Whether it is as it was read, or saved last. */
  get isStored(): boolean {
    return this.edited.length === 0;
  }

  /** The fields that differ from it. */
  get edited(): string[] {
    return Object.keys(this.values).filter((name) => (this.values[name] ?? "") !== (this.#stored[name] ?? ""));
  }

  /** With the technician's word, also what the rules warn of. */
  confirm(): Promise<SaveOutcome> {
    return this.#inTurn(() => this.#save({ ...this.values }, { isConfirmed: true }));
  }

  /** In a pause of the typing. */
  savePart(typing: Typing): Promise<SaveOutcome> {
    const { name } = typing;
    return this.#inTurn(async () => {
      if (!this.#holdsBeginning(typing)) typing.before = this.#stored[name];
      typing.typed = this.values[name];
      const outcome = await this.#saveEdit([name], typing); // the power may go before the next pause
      typing.begun = this.#stored[name];
      return outcome;
    });
  }

  save(names: readonly string[], typing?: Typing): Promise<SaveOutcome> {
    this.typing = typing;
    return this.#inTurn(() => this.#saveEdit(names, typing));
  }

  /** The field can't hold what was typed in the end. */
  takeBack(typing: Typing): Promise<SaveOutcome> {
    const { name, typed, before } = typing;
    const isUntouched = () => this.values[name] === typed || this.values[name] === before;
    if (this.#holdsBeginning(typing)) this.values[name] = before; // the page may go first, and the next one saves this
    return this.#inTurn(async () => {
      await this.#takeBack(typing);
      if (isUntouched()) this.values[name] = this.#stored[name];
      return this.findings ? this.#saveEdit([]) : SAVED; // they may have been about this text
    });
  }

  /** A sync may have brought something newer from the office. */
  #holdsBeginning({ name, begun }: Typing): boolean {
    return begun !== undefined && textOf(this.#stored[name]) === textOf(begun);
  }

  /** What stood there before comes back, whatever the rules say of it. */
  async #takeBack(typing: Typing): Promise<void> {
    if (!this.#holdsBeginning(typing)) return;
    await this.#save({ ...this.#stored, [typing.name]: typing.before, Id: this.id }, { dataValidationRules: [] });
  }

  /**
   * What is right in the fields just edited isn't lost for something else to which the rules object. Of a text that they object
   * to, no beginning stays that was saved in a pause.
   */
  async #saveEdit(names: readonly string[], typing?: Typing): Promise<SaveOutcome> {
    const outcome = await this.#save({ ...this.values });
    if (outcome.isSaved) return outcome;
    const edit = Object.fromEntries(names.map((name) => [name, this.values[name]]));
    const allowsKnown = outcome.errors.length > 0; // a new machine may lack its number for a while
    const { errors, warnings } = await this.#save({ ...this.#stored, ...edit, Id: this.id }, { allowsKnown });
    if (typing && errors.length + warnings.length > 0) await this.#takeBack(typing);
    return outcome;
  }

  /** What the rules object to doesn't come back with the record. */
  async giveUp(): Promise<void> {
    this.values = { ...this.#stored, Id: this.id };
    this.findings = undefined;
    await this.#forget();
  }

  async #forget(): Promise<void> {
    this.#isHeld = false;
    await forgetHeldEdit(this.id);
  }

  #inTurn(save: () => Promise<SaveOutcome>): Promise<SaveOutcome> {
    begunSaves++;
    const end = Promise.all(savesOf(this.id)).then(async () => {
      const outcome = await save();
      this.findings = outcome.errors.length + outcome.warnings.length > 0 ? outcome : undefined;
      await this.#hold();
      if (saves.get(this.id)?.end === end) saves.delete(this.id);
      return outcome;
    });
    saves.set(this.id, { record: this, end });
    return end;
  }

  async #hold(): Promise<void> {
    const { edited } = this;
    if (edited.length === 0) return this.#isHeld ? this.#forget() : undefined;
    this.#isHeld = true;
    await holdEdit(this.id, Object.fromEntries(edited.map((name) => [name, [this.#stored[name], this.values[name]]])));
  }

  async #save(record: SaveQuestion["record"], how: Partial<SaveQuestion> = {}): Promise<SaveOutcome> {
    const outcome = await ask("ASTERWELL.SAVE_RECORD", { ...this.info, record, asRead: this.#stored, ...how });
    if (outcome.isSaved) this.#stored = record;
    return outcome;
  }
}

/** The org cuts blanks at the end, and numbers come back as texts. */
function textOf(value: Values[string]): string {
  return String(value ?? "").trim();
}
