/*
 * Offers the ways to settle a failed or disputed record as a drop-down list. The options follow
 * from the conflict's type and operation, and the field fills itself with them when it is
 * initialized. Their values are those of SyncConflict's Action, where an empty one means
 * undecided.
 */
import type { SyncConflict } from "#modules/com.tarvonel.client.asterwell.offline.model/src/requests";
import { translateWords } from "#modules/com.tarvonel.client.asterwell.utils/src/translation";
import { type Defaults, define, type Model, SelectField, type SelectFieldOptions } from "#toolkit/toolkit";

interface Choice {
  text: string;
  value: SyncConflict["Action"];
}

/** The technician's options for a conflict. */
export function choicesFor({ Type, Operation }: Pick<SyncConflict, "Type" | "Operation">): Choice[] {
  const undecided = choice("Select action", "");
  const retry = choice("Retry", "CLIENT_OVERRIDE");
  // Tested before the operation, so a "conflict" gets no retry, even for an insert.
  if (Type === "conflict") return [undecided, choice("Apply online changes", "SERVER_OVERRIDE")];
  // A record whose insert failed has no online version to restore, so deleting it is offered
  // instead.
  if (Operation === "insert") return [undecided, choice("Delete record", "CLIENT_DELETE"), retry];
  return [undecided, choice("Restore record from online", "SERVER_OVERRIDE"), retry];
}

function choice(text: string, value: Choice["value"]): Choice {
  return { text: translateWords(text), value };
}

interface Options extends SelectFieldOptions {
  /** The conflict. */
  record: Model;
}

/** The field beside a conflict in which the technician chooses what to do. */
export class ConflictAction extends SelectField<Options> {
  static override readonly options: Defaults<ConflictAction> = {
    ...SelectField.options,
    autoSelect: false,
    cls: "klor-picklist-field",
  };

  override initialize(): void {
    super.initialize();
    this.setPlaceHolder(`${translateWords("Select action")}...`);
    // The options are computed once from the record's data at this moment.
    this.setOptions(choicesFor(this.__settings.record.getData() as unknown as SyncConflict) as object[] as never);
  }
}

define("com.tarvonel.client.asterwell.conflict.ConflictAction", "asterwell.conflictaction", ConflictAction);
