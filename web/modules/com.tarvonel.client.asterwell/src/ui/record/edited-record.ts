import { KLOR } from "#lib/utils";
import { changeLog } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/sync-data";
import { ask } from "#modules/com.tarvonel.client.asterwell.offline.model/src/event-bus";
import type { StoredRecord } from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import type {
  SaveOutcome,
  SaveQuestion,
  Values,
} from "#modules/com.tarvonel.client.asterwell.offline.model/src/requests";
import { forgetHeldEdit, holdEdit } from "./held-edits.ts";

/** What all records of an object have in common. */
export type RecordInfo = Pick<SaveQuestion, "objectName" | "meta" | "dataValidationRules" | "requiredFields">;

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
  /** What stands in fields that nobody has left yet. */
  #typed: Values = {};
  #isHeld: boolean;

  /** Of a record that was edited before, what was `known` then comes with what was `edited`. */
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

  /** Whether it is as it was read, or saved last. */
  get isStored(): boolean {
    return this.edited.length === 0;
  }

  /** The fields that differ from it. */
  get edited(): string[] {
    return Object.keys(this.values).filter((name) => (this.values[name] ?? "") !== (this.#stored[name] ?? ""));
  }

  /** What the page calls them. */
  get editedLabels(): string[] {
    const { edited } = this;
    return this.info.meta.filter(({ name }) => edited.includes(name)).map(({ name, label }) => label ?? name);
  }

  get #edits(): Values {
    return Object.fromEntries(this.edited.map((name) => [name, this.values[name]]));
  }

  /** With the technician's word, also what the rules warn of. */
  confirm(): Promise<SaveOutcome> {
    return this.#inTurn(() => this.#save({ ...this.values }, { isConfirmed: true }));
  }

  /** What is right in the fields just edited isn't lost for something else to which the rules object. */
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

  /** Writes down what is being typed: the power may go before its field is left. */
  holdTyped(typed: Values): void {
    this.#typed = typed;
    if (!saves.has(this.id)) void this.#hold(); // a save does so in the end
  }

  /** Follows what others have made of it. Where something is being typed, the technician hasn't seen that yet. */
  renew(row: Readonly<Values>): void {
    this.#stored = { ...row, ...this.#readWith(Object.keys(this.#typed)) };
    this.values = { ...this.#stored, Id: String(row["Id"]) };
  }

  /** What these fields held when they were read, and when that was: others may have changed them since. */
  #readWith(names: readonly string[]): Values {
    const known = names.length > 0 ? [...names, "LastModifiedDate"] : [];
    return Object.fromEntries(known.map((name) => [name, this.#stored[name]]));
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
    const { id } = this; // a sync may bring another one
    const end = Promise.all(savesOf(id)).then(async () => {
      const outcome = await save();
      this.findings = outcome.errors.length + outcome.warnings.length > 0 ? outcome : undefined;
      await this.#holdAll();
      if (saves.get(id)?.end === end) saves.delete(id);
      return outcome;
    });
    saves.set(id, { record: this, end });
    return end;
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
    const waiting = { ...this.#edits, ...this.#typed };
    const known = this.#readWith(Object.keys(waiting));
    if (Object.keys(known).length === 0) return this.#isHeld ? this.#forget() : undefined;
    this.#isHeld = true;
    const fields = Object.entries(known).map(([name, value]) => [
      name,
      [value, name in waiting ? waiting[name] : value],
    ]);
    await holdEdit(this.id, Object.fromEntries(fields));
  }

  async #save(record: SaveQuestion["record"], how: Partial<SaveQuestion> = {}): Promise<SaveOutcome> {
    const outcome = await ask("ASTERWELL.SAVE_RECORD", { ...this.info, record, asRead: this.#stored, ...how });
    if (outcome.isSaved) this.#stored = record;
    return outcome;
  }
}

KLOR.Package("com.tarvonel.client.asterwell.record").Class("DataRecord", EditedRecord);
