import { KLOR } from "#lib/utils";
import { changeLog } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/change-log";
import { ask } from "#modules/com.tarvonel.client.asterwell.offline.model/src/event-bus";
import type { StoredRecord } from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import type {
  SaveOutcome,
  SaveQuestion,
  Values,
} from "#modules/com.tarvonel.client.asterwell.offline.model/src/requests";
import { RunningSaves } from "../running-saves.ts";
import { forgetHeldEdit, holdEdit } from "./held-edits.ts";

/** What all records of an object have in common. */
export type RecordInfo = Pick<SaveQuestion, "objectName" | "meta" | "dataValidationRules" | "requiredFields">;

export const saves = new RunningSaves<EditedRecord>("explorer.unfinished-edits");

let begunSaves = 0;

/** Ends when all that is typed into a record is stored. */
export async function savesEnd(recordId: string): Promise<void> {
  while (savesOf(recordId).length > 0) await Promise.all(savesOf(recordId));
}

/** A sync may have given the record another id. */
function savesOf(recordId: string): Promise<unknown>[] {
  const ids = changeLog().allIdsOf(recordId);
  return saves.of(({ id }) => ids.includes(id));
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

/**
 * A record on its page, with what the technician has changed. It remains itself when the page shows another one. An edit
 * goes this way: it is typed into a field, taken into `values` when the field is left, and `stored` once the rules allow
 * it. What isn't stored yet is written down in the cache, since the power may go.
 */
export class EditedRecord {
  values: Values & { Id: string };
  /** What the rules object to in it. */
  findings?: SaveOutcome;
  #stored: Values;
  /** What stands in fields that nobody has left yet. */
  #typed: Values = {};
  /** Whether the cache has something of this record. */
  #isHeld: boolean;

  /** Of a record that was edited before: what was `edited`, and what was `known` of these fields then. */
  constructor(
    private readonly info: RecordInfo,
    readonly row: StoredRecord,
    { known, edited }: { known?: Values; edited?: Values } = {},
  ) {
    this.#stored = { ...(row as Values), ...known };
    this.values = { ...this.#stored, ...edited, Id: row.Id };
    this.#isHeld = !this.isStored;
  }

  toJSON(): ConstructorParameters<typeof EditedRecord> {
    return [this.info, this.#stored as StoredRecord, { edited: this.values }];
  }

  get id(): string {
    return this.values.Id;
  }

  pull(name: string): Values[string] {
    return this.values[name];
  }

  push(name: string, value: Values[string]): void {
    this.values[name] = value;
  }

  /** As it was read, or saved last. */
  get stored(): Readonly<Values> {
    return this.#stored;
  }

  /** Empty for a record without one. */
  get name(): string {
    return String(this.values["Name"] ?? "");
  }

  /** The fields that differ from what was read, or saved last. */
  get edited(): string[] {
    return Object.keys(this.values).filter((name) => (this.values[name] ?? "") !== (this.#stored[name] ?? ""));
  }

  get isStored(): boolean {
    return this.edited.length === 0;
  }

  /** What the page calls the edited fields. */
  get editedLabels(): string[] {
    const { edited } = this;
    return this.info.meta.filter(({ name }) => edited.includes(name)).map(({ name, label }) => label ?? name);
  }

  /** Saves also what the rules warn of: the technician has agreed. */
  confirm(): Promise<SaveOutcome> {
    return this.#inTurn(() => this.#save({ ...this.values }, { isConfirmed: true }));
  }

  /** Where the rules object to something else in the record, the fields just edited are saved alone. */
  save(names: readonly string[]): Promise<SaveOutcome> {
    return this.#inTurn(async () => {
      const outcome = await this.#save({ ...this.values });
      if (outcome.isSaved) return outcome;
      const edit = Object.fromEntries(names.map((name) => [name, this.values[name]]));
      const allowsKnown = outcome.errors.length > 0; // a new machine may lack its number for a while
      await this.#save({ ...this.#stored, ...edit, Id: this.id }, { allowsKnown });
      return outcome;
    });
  }

  /** A save begins when the one before has ended, and writes only what that has left. */
  #inTurn(save: () => Promise<SaveOutcome>): Promise<SaveOutcome> {
    begunSaves++;
    const end = Promise.all(savesOf(this.id)).then(async () => {
      const outcome = await save();
      this.findings = outcome.errors.length + outcome.warnings.length > 0 ? outcome : undefined;
      await this.#holdAll();
      return outcome;
    });
    saves.add(this, end);
    return end;
  }

  async #save(record: SaveQuestion["record"], how: Partial<SaveQuestion> = {}): Promise<SaveOutcome> {
    const outcome = await ask("ASTERWELL.SAVE_RECORD", { ...this.info, record, asRead: this.#stored, ...how });
    if (outcome.isSaved) this.#stored = record;
    return outcome;
  }

  /** Follows what others have made of it. Where something is being typed, the technician hasn't seen that yet. */
  renew(row: Readonly<Values>): void {
    this.#stored = { ...row, ...this.#readWith(Object.keys(this.#typed)) };
    this.values = { ...this.#stored, Id: String(row["Id"]) };
  }

  /** Takes back all that isn't stored, so that what the rules object to doesn't come back with the record. */
  async giveUp(): Promise<void> {
    this.values = { ...this.#stored, Id: this.id };
    this.findings = undefined;
    await this.#forget();
  }

  /** Writes down what is being typed: the power may go before its field is left. */
  holdTyped(typed: Values): void {
    this.#typed = typed;
    if (!saves.has(this)) void this.#hold(); // a save does so in the end
  }

  /** Also what is typed while the database is still busy with the rest. */
  async #holdAll(): Promise<void> {
    let typed: Values;
    do {
      typed = this.#typed;
      await this.#hold();
    } while (typed !== this.#typed);
  }

  async #hold(): Promise<void> {
    const edits = Object.fromEntries(this.edited.map((name) => [name, this.values[name]]));
    const waiting = { ...edits, ...this.#typed };
    const known = this.#readWith(Object.keys(waiting));
    if (Object.keys(known).length === 0) return this.#isHeld ? this.#forget() : undefined;
    this.#isHeld = true;
    const fields = Object.entries(known).map(([name, value]) => [
      name,
      [value, name in waiting ? waiting[name] : value],
    ]);
    await holdEdit(this.id, Object.fromEntries(fields));
  }

  async #forget(): Promise<void> {
    this.#isHeld = false;
    await forgetHeldEdit(this.id);
  }

  /** What these fields held when they were read, and when that was: others may have changed them since. */
  #readWith(names: readonly string[]): Values {
    const known = names.length > 0 ? [...names, "LastModifiedDate"] : [];
    return Object.fromEntries(known.map((name) => [name, this.#stored[name]]));
  }
}

/** What the last page has begun to save, and had no time for. */
export function takeFromLastPage(): EditedRecord[] {
  const left = saves.takeFromLastPage<ConstructorParameters<typeof EditedRecord>>();
  return left.map((record) => new EditedRecord(...record));
}

KLOR.Package("com.tarvonel.client.asterwell.record").Class("DataRecord", EditedRecord);
