/*
 * Checks an edited record and writes what was changed, along with what follows for a machine's
 * parts. `perform` has the rules judged first. Then it takes a turn at `SyncData`, in which it
 * looks for circles and deleted places and finally calls `store`. Other callers use `store`
 * directly when no rules are to be checked. An outcome that isn't saved and has no messages means
 * that the saving itself failed, and `#findingsFor` relies on that.
 */
import { KLOR } from "#lib/utils";
import type { Verdicts } from "#modules/com.tarvonel.client.dpxbizrules/src/impl/rules";
import { type Ask, Operation, type Waiting } from "#modules/com.tarvonel.client.mvc/src/api";
import { changedValues } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/writing/column-values";
import { tellOfCircle } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/writing/own-parts";
import type { DescribedField } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";
import { translateWords } from "#toolkit/core/texts";
import { checkRules } from "../configuration/validation.ts";
import type { Edit } from "../edits/planned-edit.ts";
import { SyncData, type WriteEdits } from "../edits/sync-data.ts";
import { valuesIn } from "../records.ts";
import type { PageFieldInfo, SaveOutcome, SaveQuestion, Values } from "../requests.ts";
import { belongsToItself, refuseDeletedPlace } from "../tree/family.ts";
import { notingSale, withParts } from "../tree/parts-follow.ts";

type Name = "ASTERWELL.SAVE_RECORD";

/** Stores what the technician has changed, unless a rule objects. */
export class SaveRecord extends Operation<Name> {
  /** The page of another module hears the outcome through the `handler` of its request. */
  override performAsync(question: Ask<Name>, waiting?: Waiting<SaveOutcome>): void {
    // With a `handler` the `waiting` argument isn't used. The handler is called on the request, so
    // `this` is the request inside it.
    const { handler } = question as { handler?(findings?: object): void };
    const tell = (outcome: SaveOutcome) => handler!.call(question, this.#findingsFor(question, outcome));
    super.performAsync(question, handler ? { result: tell, fault: () => {} } : waiting);
  }

  /** Nothing if there were no rules to check, and the record is stored. */
  #findingsFor({ dataValidationRules }: SaveQuestion, { errors, warnings, isSaved }: SaveOutcome): object | undefined {
    if (isSaved) return dataValidationRules?.length ? { errors, warnings } : undefined;
    // Errors come before warnings and bring no `okCallBack`, because confirming can't overrule
    // them. Only when there are nothing but warnings can the page offer to save anyway.
    if (errors.length > 0) return { errors, warnings };
    if (warnings.length > 0)
      return { errors, warnings, okCallBack: { handler: this.saveRecordConfirm, context: this } };
    // Neither saved nor objected to: this is the outcome of `recover`, which gets a sentence only
    // here.
    return { errors: [{ message: translateWords("This could not be saved. Please try again.") }], warnings };
  }

  /** Saves despite the rules' warnings. */
  async saveRecordConfirm(
    objectName: string,
    meta: PageFieldInfo[],
    record: SaveQuestion["record"],
    _rules?: unknown,
    requiredFields?: SaveQuestion["requiredFields"],
  ): Promise<void> {
    // There is no `asRead` here, so `store` writes every editable field that has a value, whether
    // it was changed or not.
    const edited = { objectName, meta, record: valuesIn(record), requiredFields };
    await SyncData.inTurn((write) => store(edited, write));
  }

  protected override async perform(asked: Ask<Name>): Promise<SaveOutcome> {
    const question = { ...asked, record: valuesIn(asked.record) };
    const verdicts = await judge(question);
    return SyncData.inTurn(async (write) => {
      // Looked up within the turn that also writes. A circle replaces the errors of the rules, so
      // the technician reads only about that.
      const errors: SaveOutcome["errors"] = (await belongsToItself(question))
        ? [{ message: tellOfCircle() }]
        : verdicts.errors;
      const { warnings } = verdicts;
      // An error stops the save in any case, a warning only until the technician has confirmed.
      if (errors.length > 0 || (warnings.length > 0 && !question.isConfirmed))
        return { errors, warnings, isSaved: false };
      // Gives nothing back, so it can stop the save only by throwing, and that has to happen
      // before anything is written.
      refuseDeletedPlace(question.record);
      await store(question, write);
      return { errors: [], warnings: [], isSaved: true };
    });
  }

  protected override recover(): SaveOutcome {
    return { errors: [], warnings: [], isSaved: false };
  }
}

/**
 * With `allowsKnown`, drops what the record was already guilty of when it was read. If the serial
 * number was empty then, "Enter a serial number." comes up in both checks and is left out; a
 * message that only the new values cause stays. Messages are compared by their text, errors and
 * warnings together.
 */
async function judge(question: SaveQuestion): Promise<Verdicts> {
  const { asRead, allowsKnown } = question;
  const verdicts = await checkRules(question);
  if (!asRead || !allowsKnown) return verdicts;
  const before = await checkRules({ ...question, record: { ...asRead, Id: question.record.Id } });
  const known = new Set([...before.errors, ...before.warnings].map(({ message }) => message));
  const isNew = ({ message }: { message: string }) => !known.has(message);
  return { errors: verdicts.errors.filter(isNew), warnings: verdicts.warnings.filter(isNew) };
}

type Edited = Pick<SaveQuestion, "objectName" | "meta" | "record" | "asRead" | "requiredFields" | "alongside">;

export async function store(
  { objectName, meta, record, asRead, requiredFields, alongside }: Edited,
  write: WriteEdits,
): Promise<void> {
  if (!meta) throw new Error('The request to save a record needs "meta", the fields of its page');
  // `undefined` means that the page has no value for the field. An empty string is a value and
  // empties the field.
  const fields = meta.filter(({ name, readOnly }) => !readOnly && name !== "Id" && record[name] !== undefined);
  const changed = asRead ? changesOf(record, asRead, fields) : valuesOf(record, fields);
  // Has to come before the `Id` is added, since with it the values would never be empty. An
  // unchanged record thus writes nothing.
  if (Object.keys(changed).length === 0) return;
  const values = { ...changed, Id: record.Id };
  const edit: Edit = { objectName, operation: "update", values, required: requiredFields ?? undefined, asRead };
  const edits = await withParts(edit);
  // The further statements are passed as a function and so are made only when `write` calls it:
  // first those of the caller, then those for a sale.
  await write(edits, () => [...(alongside?.() ?? []), ...notingSale(edits)]);
}

/** Only the changed values, since somebody else may have changed the others meanwhile. */
function changesOf(record: Values, asRead: Values, fields: PageFieldInfo[]): Values {
  // `changedValues` expects an object's description, so the page's fields are put into that shape.
  const describe = { name: "", label: "", fields: fields as object[] as DescribedField[], recordTypeInfos: [] };
  return changedValues(record, asRead, describe) as Values;
}

/**
 * Without the values as they were read, nothing tells what has changed, so every field given
 * counts.
 */
function valuesOf(record: Values, fields: PageFieldInfo[]): Values {
  return Object.fromEntries(fields.map(({ name }) => [name, record[name]]));
}

KLOR.Package("com.tarvonel.client.asterwell.offline.model.operations").Class("SaveRecord", SaveRecord);
