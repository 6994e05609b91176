import { KLOR } from "#lib/utils";
import { changeLog } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/change-log";
import {
  forgetHeldEdit,
  type HeldEdit,
  holdEdit,
  holdingOnly,
} from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/held-edits";
import { ask } from "#modules/com.tarvonel.client.asterwell.offline.model/src/event-bus";
import type { StoredRecord } from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import type {
  SaveOutcome,
  SaveQuestion,
  Values,
} from "#modules/com.tarvonel.client.asterwell.offline.model/src/requests";
import { withEdited } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/former-forms";
import { withPatience } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/patience";
import { RunningSaves } from "../running-saves.ts";
import { DataRecord } from "./data-record.ts";
import type { OkCallBack } from "./findings.ts";

/** The information that all records of an object share. */
export type RecordInfo = Pick<SaveQuestion, "objectName" | "meta" | "dataValidationRules" | "requiredFields">;

export const saves = new RunningSaves<EditedRecord>("explorer.unfinished-edits");

/** How many milliseconds another module may take to save a record. */
const PATIENCE = 30_000;

let begunSaves = 0;

/** Resolves when all changes to a record have been saved. */
export async function savesEnd(recordId: string): Promise<void> {
  while (savesOf(recordId).length > 0) await Promise.all(savesOf(recordId));
}

/** Considers all ids of the record, since a sync may have given it another one. */
function savesOf(recordId: string): Promise<unknown>[] {
  const ids = changeLog().allIdsOf(recordId);
  return saves.of(({ id }) => ids.includes(id));
}

/** Reads a record after all saves have ended, and again if another one has begun meanwhile. */
export async function readAfterSaves<Row>(recordId: string, read: () => Promise<Row>): Promise<Row> {
  for (;;) {
    await savesEnd(recordId);
    const begunBefore = begunSaves;
    const row = await read();
    if (begunSaves === begunBefore) return row;
  }
}

/**
 * A record on its page, with the technician's changes. It stays valid when the page shows another record. An edit is first
 * typed into a field, goes into `values` when the technician leaves the field, and is `stored` once the rules allow it. Until
 * then it is kept in the cache, since the power may fail.
 */
export class EditedRecord extends DataRecord {
  declare values: Values & { Id: string };
  /** The rules' objections to the record. */
  findings?: SaveOutcome;
  #stored: Values;
  /** Text in fields that the technician hasn't left yet. */
  #typed: Values = {};
  /** Whether the cache holds changes to this record. */
  #isHeld: boolean;

  /**
   * For a record with earlier changes, `edited` holds the changed values, and `known` the values that the fields had before.
   */
  constructor(
    private readonly info: RecordInfo,
    readonly row: StoredRecord,
    { known, edited }: { known?: Values; edited?: Values } = {},
  ) {
    const stored = { ...(row as Values), ...known };
    super({ r: { ...stored, ...edited, Id: row.Id } });
    this.#stored = stored;
    this.#isHeld = !this.isStored;
  }

  toJSON(): ConstructorParameters<typeof EditedRecord> {
    return [this.info, this.#stored as StoredRecord, { edited: this.values }];
  }

  get id(): string {
    return this.values.Id;
  }

  /** The values as they were last read or saved. */
  get stored(): Readonly<Values> {
    return this.#stored;
  }

  /** Empty for a record without a name. */
  get name(): string {
    return String(this.values["Name"] ?? "");
  }

  /** The fields that have changed since the record was last read or saved. */
  get edited(): string[] {
    return this.#editedSince(this.#stored);
  }

  #editedSince(stored: Values): string[] {
    return Object.keys(this.values).filter((name) => (this.values[name] ?? "") !== (stored[name] ?? ""));
  }

  get isStored(): boolean {
    return this.edited.length === 0;
  }

  /** The page's labels for the edited fields. */
  get editedLabels(): string[] {
    const { edited } = this;
    return this.info.meta.filter(({ name }) => edited.includes(name)).map(({ name, label }) => label ?? name);
  }

  /** Saves despite the rules' warnings, since the technician has agreed. Another module that has asked saves the record itself. */
  async confirm(by?: OkCallBack): Promise<SaveOutcome> {
    return this.#inTurn(() => (by ? this.#saveBy(by) : this.#save({ ...this.values }, { isConfirmed: true })));
  }

  async #saveBy({ handler, context }: OkCallBack): Promise<SaveOutcome> {
    const { objectName, meta, dataValidationRules, requiredFields } = this.info;
    const record = { ...this.values };
    try {
      const saving = handler.call(context, objectName, meta, this, dataValidationRules, requiredFields);
      await withPatience(Promise.resolve(saving), PATIENCE); // the record can't be opened again until then
    } catch (reason) {
      KLOR.getLoggingService().getLogger("RECORD").error(reason);
      return { errors: [], warnings: [], isSaved: false };
    }
    this.#stored = record;
    return { errors: [], warnings: [], isSaved: true };
  }

  /** Saves the whole record. If the rules object to other fields, only the fields just edited are saved. */
  async save(names: readonly string[]): Promise<SaveOutcome> {
    return this.#inTurn(async () => {
      const outcome = await this.#save({ ...this.values });
      if (outcome.isSaved) return outcome;
      const edit = Object.fromEntries(names.map((name) => [name, this.values[name]]));
      const allowsKnown = outcome.errors.length > 0; // a new machine may lack its serial number for a while
      await this.#save({ ...this.#stored, ...edit, Id: this.id }, { allowsKnown });
      return outcome;
    });
  }

  /** Waits for the previous save, and then only writes what that one has left. */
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
    const alongside = () => holdingOnly(this.id, this.#unsavedBeside(record));
    const question = { ...this.info, record, asRead: this.#stored, alongside, ...how };
    const outcome = await ask("ASTERWELL.SAVE_RECORD", question);
    if (outcome.isSaved) this.#stored = record;
    return outcome;
  }

  /**
   * Takes over what has changed outside of the page, except in fields that the technician is changing, since they haven't seen
   * those changes yet.
   */
  renew(row: Readonly<Values>): void {
    const edits = Object.fromEntries(this.edited.map((name) => [name, this.values[name]]));
    this.#stored = { ...row, ...readWith(Object.keys({ ...edits, ...this.#typed }), this.#stored) };
    this.values = { ...this.#stored, ...edits, Id: String(row["Id"]) };
  }

  /** Discards all changes that aren't stored, in the cache as well, so that they don't come back with the record. */
  async giveUp(): Promise<void> {
    this.values = { ...this.#stored, Id: this.id };
    this.findings = undefined;
    await this.#forget();
  }

  /** Stores what is being typed, since the power may fail before the technician leaves the field. */
  holdTyped(typed: Values): void {
    this.#typed = typed;
    if (!saves.has(this)) void this.#hold(); // a running save does this when it ends
  }

  /** Repeats until it includes what was typed while the database was busy. */
  async #holdAll(): Promise<void> {
    let typed: Values;
    do {
      typed = this.#typed;
      await this.#hold();
    } while (typed !== this.#typed);
  }

  async #hold(): Promise<void> {
    const edit = this.#unsavedBeside(this.#stored);
    if (Object.keys(edit).length === 0) return this.#isHeld ? this.#forget() : undefined;
    this.#isHeld = true;
    await holdEdit(this.id, edit);
  }

  /** The changes that are still unsaved when these values are stored. */
  #unsavedBeside(stored: Values): HeldEdit {
    const edits = Object.fromEntries(this.#editedSince(stored).map((name) => [name, this.values[name]]));
    const waiting = { ...edits, ...this.#typed };
    const known = readWith(Object.keys(waiting), stored);
    const fields = Object.entries(known).map(([name, value]) => [
      name,
      [value, name in waiting ? waiting[name] : value],
    ]);
    return Object.fromEntries(fields);
  }

  async #forget(): Promise<void> {
    this.#isHeld = false;
    await forgetHeldEdit(this.id);
  }
}

/** The values that the fields had when they were read, and the record's date, since others may have changed them meanwhile. */
function readWith(names: readonly string[], stored: Values): Values {
  const known = names.length > 0 ? [...names, "LastModifiedDate"] : [];
  return Object.fromEntries(known.map((name) => [name, stored[name]]));
}

/** Changes that the last page began to save but had no time for. */
export function takeFromLastPage(): EditedRecord[] {
  type Left = [info: RecordInfo, row: StoredRecord, changes: { edited: Values }];
  return saves.takeFromLastPage<Left>().map(([info, row, left]) => new EditedRecord(info, row, withEdited(left)));
}
