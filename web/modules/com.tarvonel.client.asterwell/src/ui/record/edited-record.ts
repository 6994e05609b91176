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

/** The latest save of each record, until it ends. The next one comes after it, and writes only what it has left. */
const saves = new Map<string, { record: EditedRecord; end: Promise<unknown> }>();

/** Ends when all that was typed into a record so far is stored. Whoever reads it earlier may find it as it was. */
export async function savesEnd(recordId: string): Promise<void> {
  await Promise.all(
    changeLog()
      .allIdsOf(recordId)
      .map((id) => saves.get(id)?.end),
  ); // a sync may have given it another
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

  /** `values` are those of a record that was edited before. */
  constructor(
    private readonly info: RecordInfo,
    row: StoredRecord,
    values: Values = {},
  ) {
    this.#stored = row as Values;
    this.values = { ...this.#stored, ...values, Id: row.Id };
    this.#isHeld = !this.isStored;
  }

  toJSON(): ConstructorParameters<typeof EditedRecord> {
    return [this.info, this.#stored as StoredRecord, this.values];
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

  /** In a pause of the typing. `beforeTyping` gets what was stored before the first one, once earlier saves have ended. */
  savePart(names: readonly string[], beforeTyping: Values): Promise<SaveOutcome> {
    return this.#inTurn(() => {
      for (const name of names) if (!(name in beforeTyping)) beforeTyping[name] = this.#stored[name];
      return this.#saveEdit(names);
    });
  }

  save(names: readonly string[], beforeTyping?: Values): Promise<SaveOutcome> {
    return this.#inTurn(() => this.#saveEdit(names, beforeTyping));
  }

  /**
   * What is right in the fields just edited isn't lost for something else to which the rules object. Of a text that they object
   * to, no beginning stays that was saved in a pause.
   */
  async #saveEdit(names: readonly string[], beforeTyping?: Values): Promise<SaveOutcome> {
    const outcome = await this.#save({ ...this.values });
    if (outcome.isSaved) return outcome;
    const edit = Object.fromEntries(names.map((name) => [name, this.values[name]]));
    const allowsKnown = outcome.errors.length > 0; // a new machine may lack its number for a while
    const saveAlone = (values: Values, how: Partial<SaveQuestion>) =>
      this.#save({ ...this.#stored, ...values, Id: this.id }, how);
    const { errors, warnings } = await saveAlone(edit, { allowsKnown });
    // it stood there already, whatever the rules say of it
    if (beforeTyping && errors.length + warnings.length > 0) await saveAlone(beforeTyping, { dataValidationRules: [] });
    return outcome;
  }

  /** What the rules object to doesn't come back with the record. */
  async giveUp(): Promise<void> {
    this.#isHeld = false;
    await forgetHeldEdit(this.id);
  }

  #inTurn(save: () => Promise<SaveOutcome>): Promise<SaveOutcome> {
    const end = savesEnd(this.id).then(async () => {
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
    if (edited.length === 0) return this.#isHeld ? this.giveUp() : undefined;
    this.#isHeld = true;
    await holdEdit(this.id, Object.fromEntries(edited.map((name) => [name, [this.#stored[name], this.values[name]]])));
  }

  async #save(record: SaveQuestion["record"], how: Partial<SaveQuestion> = {}): Promise<SaveOutcome> {
    const outcome = await ask("ASTERWELL.SAVE_RECORD", { ...this.info, record, asRead: this.#stored, ...how });
    if (outcome.isSaved) this.#stored = record;
    return outcome;
  }
}
